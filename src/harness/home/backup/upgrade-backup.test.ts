import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith, withUnreadableFiles } from '../../../../tests/support/folder.ts';
import { cloneFile } from '../copy-file.ts';
import { recoverHome } from '../swap-home.ts';
import { describePreUpgradeBackupFailure, formatBytes } from './backup-failure.ts';
import { removeSupersededBackups } from './superseded-backups.ts';
import { ensurePreUpgradeBackup, type PreUpgradeBackupOptions } from './upgrade-backup.ts';

const MARKER = 'harness/.desktop-pre-upgrade-backup.json';
const MANIFEST = '.desktop-backup-manifest.json';
const BACKUP = 'harness.pre-0.2.2';
const COMPLETE = JSON.stringify({ protocol: 1, baseline: '0.2.2' });

/** A user-data folder with these files, and the gate before a launch. */
function prepare(t: TestContext, files: Readonly<Record<string, string>>) {
  const userData = folderWith(t, files);
  const at = (path: string) => join(userData, path);
  const lines: string[] = [];
  const note = (line: string) => void lines.push(line);
  return {
    at,
    lines,
    read: (path: string) => readFileSync(at(path), 'utf8'),
    readJson: (path: string) => JSON.parse(readFileSync(at(path), 'utf8')),
    pass: (options: Partial<PreUpgradeBackupOptions> = {}) =>
      ensurePreUpgradeBackup({ userData, note, ...options }),
    cleanUp: (superseded?: readonly string[]) =>
      removeSupersededBackups({ userData, note, ...(superseded && { superseded }) }),
  };
}

test('a used home is copied once, without what can be fetched again', async (t) => {
  const home = prepare(t, {
    'harness/settings.yaml': 'a: 1\n',
    'harness/sessions/one.json': '{}',
    'harness/sessions/cache/kept': 'x',
    'harness/cache/left': 'x',
    'harness/profiles/web/node_modules/left': 'x',
    'harness/node_modules': 'only a file',
  });
  symlinkSync('../nowhere', home.at('harness/sessions/link'));
  const now = () => new Date(0);
  const result = await home.pass({ now });
  const omitted = ['cache', 'profiles/web/node_modules'];
  const counts = { files: 4, bytes: 19, omitted };
  assert.deepEqual(
    result.outcome === 'backed-up' && { ...result, omitted: result.omitted.toSorted() },
    { outcome: 'backed-up', launchAllowed: true, backupPath: home.at(BACKUP), ...counts },
  );
  assert.deepEqual(readdirSync(home.at(BACKUP), { recursive: true }).sort(), [
    MANIFEST,
    'node_modules',
    'profiles',
    'profiles/web',
    'sessions',
    'sessions/cache',
    'sessions/cache/kept',
    'sessions/link',
    'sessions/one.json',
    'settings.yaml',
  ]);
  assert.equal(readlinkSync(home.at(`${BACKUP}/sessions/link`)), '../nowhere');
  assert.equal(home.read(`${BACKUP}/settings.yaml`), 'a: 1\n');
  assert.equal(statSync(home.at(BACKUP)).mode & 0o777, 0o700);
  const { omitted: listed, ...manifest } = home.readJson(`${BACKUP}/${MANIFEST}`);
  assert.deepEqual(listed.sort(), omitted);
  assert.deepEqual(manifest, {
    protocol: 1,
    baseline: '0.2.2',
    source: home.at('harness'),
    createdAt: '1970-01-01T00:00:00.000Z',
    files: 4,
    bytes: 19,
    unrecreatedLinks: [],
  });
  assert.deepEqual(home.readJson(MARKER), {
    protocol: 1,
    baseline: '0.2.2',
    outcome: 'backed-up',
    backup: home.at(BACKUP),
    at: '1970-01-01T00:00:00.000Z',
  });

  rmSync(home.at(BACKUP), { recursive: true });
  const copyFile = () => assert.fail('copied again');
  assert.deepEqual(await home.pass({ copyFile }), { outcome: 'already-done', launchAllowed: true });
});

test('what stands in the home and beside it decides what happens', async (t) => {
  const used = { 'harness/settings.yaml': '' };
  const marker = (value: object) => ({ [MARKER]: JSON.stringify(value) });
  const cases: Readonly<Record<string, readonly [Readonly<Record<string, string>>, object]>> = {
    'no home': [{}, { outcome: 'fresh-install' }],
    'only notes of the app': [
      {
        ...marker({ protocol: 1, baseline: '0.2.1', outcome: 'backed-up' }),
        'harness/.web-import-decision.json': '{}',
      },
      { outcome: 'fresh-install' },
    ],
    'a marker of another form': [
      { ...used, ...marker({ protocol: 2, baseline: '0.2.2', outcome: 'backed-up' }) },
      { outcome: 'backed-up' },
    ],
    'a marker that a power cut has emptied': [
      { ...used, [MARKER]: '' },
      { outcome: 'failed', stage: 'inspect', kind: 'io' },
    ],
    'a finished backup': [{ ...used, [`${BACKUP}/${MANIFEST}`]: COMPLETE }, { outcome: 'adopted' }],
    'the backup of a home that an import has replaced': [
      {
        ...used,
        'harness/.web-import-decision.json': '{"decision":"imported"}',
        [`${BACKUP}/${MANIFEST}`]: COMPLETE,
        [`${BACKUP}/old`]: '',
      },
      { outcome: 'backed-up' },
    ],
    'the backup of another version there': [
      { ...used, [`${BACKUP}/${MANIFEST}`]: '{"protocol":1,"baseline":"0.2.1"}' },
      { outcome: 'failed', stage: 'inspect', kind: 'unverified-backup' },
    ],
    'a file there': [
      { ...used, [BACKUP]: COMPLETE },
      { outcome: 'failed', stage: 'inspect', kind: 'io' },
    ],
    'half a backup': [{ ...used, [`${BACKUP}.partial/old`]: '' }, { outcome: 'backed-up' }],
  };
  for (const [name, [files, expected]] of Object.entries(cases)) {
    await t.test(name, async (t) => {
      const home = prepare(t, files);
      const result = await home.pass();
      assert.partialDeepStrictEqual(result, expected);
      // Whoever is stuck with it reads at once what to take away.
      if (result.outcome === 'failed') {
        const [, reason = ''] = describePreUpgradeBackupFailure(result, 'en').split('\n');
        assert.ok(reason.includes(home.at(name.startsWith('a marker') ? MARKER : BACKUP)), reason);
      }
      if (!('stage' in expected)) {
        assert.equal((await home.pass()).outcome, 'already-done');
      } else {
        for (const [path, text] of Object.entries(files)) assert.equal(home.read(path), text);
      }
      assert.equal(existsSync(home.at(`${BACKUP}.partial`)), false);
      assert.equal(existsSync(home.at(`${BACKUP}/old`)), false);
    });
  }
});

test('a disk that is too small refuses the launch, and says by how much', async (t) => {
  const home = prepare(t, { 'harness/settings.yaml': '12345' });
  const required = 5 + 256 * 1024 * 1024;
  const refused = await home.pass({ freeBytes: async () => required - 1 });
  assert.ok(refused.outcome === 'failed');
  assert.equal(existsSync(home.at(BACKUP)), false);
  const text = describePreUpgradeBackupFailure(refused, 'en').split('\n');
  assert.match(text[1] ?? '', /about 256\.0 MB is needed, 256\.0 MB is free/);
  assert.equal(
    text[2],
    `(stage: preflight; needs ${required} byte(s) free, ${required - 1} available)`,
  );
  const other = describePreUpgradeBackupFailure({ ...refused, kind: 'unverified-backup' }, 'zh');
  assert.ok(other.includes(`（${home.at(BACKUP)}）`));
  assert.equal((await home.pass({ freeBytes: async () => required })).outcome, 'backed-up');
  const sizes = [1023, 1536, 2 ** 28, 2 ** 51].map(formatBytes);
  assert.deepEqual(sizes, ['1023 B', '1.5 KB', '256.0 MB', '2048.0 TB']);
});

test('keeps a file that is in the place of the home, and starts with a new home', async (t) => {
  const home = prepare(t, { harness: 'a file' });
  recoverHome(home.at('harness'), assert.fail);
  assert.partialDeepStrictEqual(await home.pass(), { outcome: 'fresh-install' });
  const [, kept = ''] = readdirSync(home.at('.')).sort();
  assert.match(kept, /^harness\.damaged-/);
  assert.equal(home.read(kept), 'a file');
});

test('what nobody can read stops the backup, which names it', async (t) => {
  for (const unreadable of ['harness/sessions/one', 'harness/sessions']) {
    const home = prepare(t, { 'harness/sessions/one': 'x' });
    const refused = await withUnreadableFiles(home.at('.'), [unreadable], home.pass);
    assert.ok(refused.outcome === 'failed');
    const [, reason = ''] = describePreUpgradeBackupFailure(refused, 'en').split('\n');
    assert.ok(reason.startsWith(`${home.at(unreadable)} cannot be read`), reason);
    assert.deepEqual(readdirSync(home.at('.')), ['harness']);
  }
});

test('the backup of a home on another disk lies there too, and is found through a link', async (t) => {
  const home = prepare(t, { 'disk/mine/settings.yaml': 'a', 'disk/old/x': '' });
  symlinkSync(home.at('disk/mine'), home.at('harness'));
  symlinkSync(home.at('disk/old'), home.at('harness.pre-0.2.1'));
  const asked: string[] = [];
  const freeBytes = async (path: string) => asked.push(path) && 2 ** 40;
  const backupPath = home.at('disk/mine.pre-0.2.2');
  assert.partialDeepStrictEqual(await home.pass({ freeBytes }), { backupPath });
  assert.deepEqual(asked, [home.at('disk')]);
  assert.equal(readlinkSync(home.at(BACKUP)), backupPath);
  assert.equal(home.read(`${BACKUP}/settings.yaml`), 'a');
  await home.cleanUp();
  assert.deepEqual(readdirSync(home.at('disk')).sort(), ['mine', 'mine.pre-0.2.2']);

  // The power went before the home had its note of it.
  rmSync(home.at(BACKUP));
  rmSync(home.at(MARKER));
  assert.partialDeepStrictEqual(await home.pass(), { outcome: 'adopted', backupPath });
  assert.equal(readlinkSync(home.at(BACKUP)), backupPath);

  // The disk is not there now.
  renameSync(home.at('disk'), home.at('away'));
  const refused = await home.pass();
  assert.ok(refused.outcome === 'failed');
  assert.match(describePreUpgradeBackupFailure(refused, 'en'), /harness leads to a folder that is/);
});

test('a large file is copied whole, and one that is not wanted any more not at all', async (t) => {
  const { at } = prepare(t, {});
  const content = randomBytes(17 * 1024 * 1024 + 1);
  writeFileSync(at('large'), content, { mode: 0o640 });
  const copy = (signal: AbortSignal) =>
    cloneFile(at('large'), at('copy'), { size: content.length, signal });
  await assert.rejects(copy(AbortSignal.abort()), { name: 'AbortError' });
  assert.equal(existsSync(at('copy')), false);
  await copy(new AbortController().signal);
  assert.ok(readFileSync(at('copy')).equals(content));
  assert.equal(statSync(at('copy')).mode & 0o777, 0o640);
});

test('a copy that breaks off leaves no half behind, and a vanished file does not break it', async (t) => {
  const files = Array.from({ length: 50 }, (_, index) => [`harness/${index}`, 'x']);
  const home = prepare(t, Object.fromEntries(files));
  let copies = 0;
  const failing = async (source: string, destination: string) => {
    copies += 1;
    if (copies === 20) throw Object.assign(new Error('no room'), { code: 'ENOSPC' });
    copyFileSync(source, destination);
  };
  const failed = await home.pass({ copyFile: failing });
  assert.partialDeepStrictEqual(failed, { outcome: 'failed', stage: 'copy', kind: 'no-space' });
  assert.match('detail' in failed ? failed.detail : '', /^\d+: no room$/);
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))), ['harness']);

  const launch = new AbortController();
  const copyFile = async () => launch.abort();
  const abandoned = await home.pass({ copyFile, signal: launch.signal });
  assert.deepEqual(abandoned, { outcome: 'abandoned', launchAllowed: false });
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))), ['harness']);

  const losing = async (source: string, destination: string) => {
    if (source === home.at('harness/7')) rmSync(source);
    copyFileSync(source, destination);
  };
  assert.equal((await home.pass({ copyFile: losing })).outcome, 'backed-up');
  assert.equal(readdirSync(home.at(BACKUP)).length, 50);
});

test('older backups go once the present one is complete, and nothing else does', async (t) => {
  const backups = {
    'harness.pre-0.2.0/a': '',
    'harness.pre-0.2.1.partial/a': '',
    'harness.pre-0.1.9/a': '',
    'harness.pre-0.2.1-mine/a': '',
  };
  const home = prepare(t, backups);
  assert.deepEqual(await home.cleanUp(), []);
  assert.match(home.lines.join('\n'), /keeping .* until a complete backup for Harness 0\.2\.2/);
  mkdirSync(home.at(BACKUP));
  writeFileSync(home.at(`${BACKUP}/${MANIFEST}`), COMPLETE);
  const removed = await home.cleanUp(['0.2.0', '0.2.1', '0.2.2']);
  assert.deepEqual(removed.toSorted(), [
    home.at('harness.pre-0.2.0'),
    home.at('harness.pre-0.2.1.partial'),
  ]);
  assert.deepEqual(readdirSync(dirname(home.at(BACKUP))).sort(), [
    'harness.pre-0.1.9',
    'harness.pre-0.2.1-mine',
    BACKUP,
  ]);
});
