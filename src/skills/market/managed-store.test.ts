import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { skillMd } from '../../../tests/support/archives.ts';
import { folderWith, readText, writeFiles } from '../../../tests/support/folder.ts';
import { sha256Of } from '../../common/sha256.ts';
import { skillContentHash } from '../archives/content-hash.ts';
import { storedZip } from '../archives/stored-zip.ts';
import { type ManagedSkillInstall, PlivexManagedSkillStore } from './managed-store.ts';

const RECORDS = 'plivex-marketplace/installed.json';
const folderOf = (skillId: string) => `plivex-marketplace/skills/${sha256Of(skillId)}`;

function version(skillId: string, ...references: readonly string[]): ManagedSkillInstall {
  const files = [
    { path: 'SKILL.md', content: Buffer.from(skillMd()) },
    ...references.map((name) => ({ path: `references/${name}`, content: Buffer.from(name) })),
  ];
  const bundle = storedZip(files);
  assert(bundle);
  return { skillId, displayName: 'Weekly', contentHash: skillContentHash(files), bundle };
}

/** Checks that no temporary folders are left. */
function assertTidy(home: string): void {
  const left = readdirSync(join(home, 'plivex-marketplace'), { recursive: true, encoding: 'utf8' });
  assert.deepEqual(
    left.filter((name) => /\.(staging|backup|removing|new|tmp)/.test(name)),
    [],
  );
}

test('replaces a skill completely by its new version', async (t) => {
  // Left by an installation that was interrupted when the app ended.
  const home = folderWith(t, { 'plivex-marketplace/skills/.1.2.staging/SKILL.md': 'half' });
  const store = new PlivexManagedSkillStore(home);
  // Two installations at the same time, through two stores, must not lose a record.
  await Promise.all([
    store.install(version('weekly', 'a.md', 'b.md')),
    new PlivexManagedSkillStore(home).install(version('constructor')),
  ]);
  const next = version('weekly', 'b.md');
  const record = await store.install({
    ...next,
    contentHash: `sha256:${next.contentHash.toUpperCase()}`,
  });

  assert.equal(record.contentHash, next.contentHash);
  assert.equal(record.managedDirectory, join(home, folderOf('weekly')));
  assert.deepEqual(readdirSync(join(record.managedDirectory, 'references')), ['b.md']);
  assert.deepEqual((await store.list()).map(({ skillId }) => skillId).toSorted(), [
    'constructor',
    'weekly',
  ]);
  assert.equal(await store.uninstall('weekly'), true);
  assert.equal(await store.uninstall('weekly'), false);
  assert.equal(existsSync(record.managedDirectory), false);
  assert.deepEqual(
    (await store.list()).map(({ skillId }) => skillId),
    ['constructor'],
  );
  assertTidy(home);
});

test('brings back a skill whose update was interrupted', async (t) => {
  const home = folderWith(t);
  const store = new PlivexManagedSkillStore(home);
  const { managedDirectory } = await store.install(version('weekly', 'a.md'));
  await store.install(version('daily', 'a.md'));
  const interrupt = (role: string) =>
    renameSync(
      managedDirectory,
      join(dirname(managedDirectory), `.${basename(managedDirectory)}.${randomUUID()}.${role}`),
    );
  for (const role of ['backup', 'removing']) {
    interrupt(role);
    await store.install(version('other'));
    assert.deepEqual(readdirSync(join(managedDirectory, 'references')), ['a.md'], role);
  }
  interrupt('backup');
  await new PlivexManagedSkillStore(home).recover();
  assert.equal(existsSync(managedDirectory), true);
  // The new version is complete, only the old one was not removed yet.
  await store.install(version('weekly', 'b.md'));
  writeFiles(dirname(managedDirectory), {
    [`.${basename(managedDirectory)}.${randomUUID()}.backup/references/a.md`]: 'old',
  });
  await store.install(version('other'));
  assert.deepEqual(readdirSync(join(managedDirectory, 'references')), ['b.md']);
  assertTidy(home);
});

test('removes a skill whose first installation was interrupted', async (t) => {
  const home = folderWith(t);
  const store = new PlivexManagedSkillStore(home);
  const { managedDirectory } = await store.install(version('weekly', 'a.md'));
  await store.install(version('daily'));
  // The app ended before it wrote the record, or before it removed the mark.
  const marks = [managedDirectory, join(home, folderOf('daily'))].map(
    (folder) => `${dirname(folder)}/.${basename(folder)}.${randomUUID()}.new`,
  );
  for (const mark of marks) mkdirSync(mark);
  const { daily } = JSON.parse(readText(home, RECORDS));
  writeFiles(home, { [RECORDS]: JSON.stringify({ daily }) });
  await new PlivexManagedSkillStore(home).recover();
  assert.deepEqual(readdirSync(dirname(managedDirectory)), [sha256Of('daily')]);
  // Meanwhile the market has another version.
  await store.install(version('weekly', 'b.md'));
  assertTidy(home);
});

test('keeps the installed version if an update fails', async (t) => {
  const home = folderWith(t);
  const store = new PlivexManagedSkillStore(home);
  await store.install(version('weekly', 'a.md'));
  const good = version('weekly', 'b.md');
  for (const [change, reason] of [
    [{ contentHash: good.contentHash.replace(/./, 'g') }, 'hash-mismatch'],
    [{ contentHash: version('weekly').contentHash }, 'hash-mismatch'],
    [{ bundle: Buffer.from('nothing') }, 'bundle-invalid'],
    [{ displayName: ' ' }, 'bundle-invalid'],
    [{ skillId: 'a\nb' }, 'bundle-invalid'],
  ] as const) {
    await assert.rejects(store.install({ ...good, ...change }), { reason });
  }

  // The installation reads the time just before it writes the record, which then fails.
  t.mock.method(Date.prototype, 'toISOString', () => {
    rmSync(join(home, RECORDS));
    mkdirSync(join(home, RECORDS, 'in-the-way'), { recursive: true });
    return '';
  });
  await assert.rejects(store.install(good));
  assert.deepEqual(readdirSync(join(home, folderOf('weekly'), 'references')), ['a.md']);
  assertTidy(home);
});

test('replaces a folder without a record only if it contains the same version', async (t) => {
  const home = folderWith(t, { [`${folderOf('weekly')}/notes.txt`]: 'mine' });
  const store = new PlivexManagedSkillStore(home);
  const skill = version('weekly', 'a.md');
  await assert.rejects(store.install(skill), { reason: 'directory-conflict' });
  assert.equal(readText(home, `${folderOf('weekly')}/notes.txt`), 'mine');
  assert.deepEqual(await store.list(), []);

  // The app ended before it wrote the record.
  rmSync(join(home, folderOf('weekly')), { recursive: true });
  await store.install(skill);
  rmSync(join(home, RECORDS));
  await store.install(skill);
  assert.equal((await store.get('weekly'))?.contentHash, skill.contentHash);

  // The user has deleted the folder but not the record.
  rmSync(join(home, folderOf('weekly')), { recursive: true });
  await store.install(skill);
  assert.deepEqual(readdirSync(join(home, folderOf('weekly'), 'references')), ['a.md']);
});

test('never overwrites invalid records', async (t) => {
  const home = folderWith(t);
  const store = new PlivexManagedSkillStore(home);
  const record = await store.install(version('weekly'));
  for (const text of ['{', '[]', '{"weekly": 1}', JSON.stringify({ other: record })]) {
    writeFiles(home, { [RECORDS]: text });
    await assert.rejects(store.install(version('other')), /^Error: Plivex managed Skill records/);
    await assert.rejects(store.uninstall('weekly'));
    assert.equal(readText(home, RECORDS), text);
  }
  // The records came from another computer, or name a folder outside the store.
  const moved = { ...record, managedDirectory: '/Users/before/skills/weekly' };
  writeFiles(home, { [RECORDS]: JSON.stringify({ weekly: moved }) });
  assert.deepEqual(await store.list(), [record]);
  assert.deepEqual(
    (await store.install(version('weekly'))).managedDirectory,
    record.managedDirectory,
  );
  writeFiles(home, {
    [RECORDS]: JSON.stringify({ weekly: { ...record, managedDirectory: home } }),
  });
  await assert.rejects(store.install(version('weekly')), { reason: 'directory-conflict' });
  await assert.rejects(store.uninstall('weekly'), /unexpected directory/);
  // Unknown fields from another version of the app are kept.
  writeFiles(home, { [RECORDS]: JSON.stringify({ weekly: { ...record, pinned: true } }) });
  await store.install(version('other'));
  assert.match(readText(home, RECORDS), /"pinned": true/);
});
