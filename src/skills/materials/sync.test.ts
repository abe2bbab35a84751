import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { sha256Of } from '../../common/sha256.ts';
import type { CachedCopy, MaterialSpace } from '../../library/contracts.ts';
import type { MyFileNode, MyFilesListResult } from '../../library/records.ts';
import { createTestOwner } from '../../library/test-owner.ts';
import type { MaterialSyncItem } from './records.ts';
import { createMaterialSync } from './sync.ts';

const REPORTS: MaterialSyncItem = { source: 'team-space', kind: 'folder', ref: 'reports' };
const PLAN: MaterialSyncItem = { source: 'my-files', kind: 'file', ref: 'plan' };

/** Creates a file space. */
function startSpace(directory: string) {
  const nodes = new Map<string, MyFileNode>();
  const contents = new Map<string, string>();
  const ensured: string[] = [];
  const { owner, signInAs } = createTestOwner();
  const state = {
    listing: 'live' as Exclude<MyFilesListResult['kind'], 'offline'> | 'offline',
    copy: undefined as CachedCopy | undefined,
    onEnsure: () => {},
  };

  function put(id: string, parentId: string | null, name = id, content?: string): void {
    const isFile = content !== undefined;
    contents.set(id, content ?? '');
    nodes.set(id, {
      id,
      parentId,
      name,
      createdAt: '',
      updatedAt: '',
      kind: isFile ? 'file' : 'folder',
      byteSize: isFile ? content.length : null,
      mimeType: null,
      sha256: isFile ? sha256Of(content) : null,
    });
  }

  const space: MaterialSpace = {
    directory,
    owner,
    async list() {
      const usage = { usedBytes: 0, quotaBytes: 0, maxFileBytes: 0 };
      const listing = { nodes: [...nodes.values()], usage };
      if (state.listing === 'live') return { kind: 'live', listing };
      if (state.listing === 'offline') return { kind: 'offline', listing: null, savedAt: null };
      return { kind: state.listing };
    },
    async ensure({ id, byteSize: size }) {
      ensured.push(id);
      const path = join(directory, `cached-${id}`);
      writeFileSync(path, contents.get(id) ?? '');
      state.onEnsure();
      return state.copy ?? { kind: 'ok', path, size, hit: false };
    },
  };
  return { space, state, signInAs, put, remove: (id: string) => nodes.delete(id), ensured };
}

function start(t: TestContext, maxFiles?: number) {
  const folder = folderWith(t, { 'my-files/x': '', 'team-space/x': '' });
  const [mine, team] = [
    startSpace(join(folder, 'my-files')),
    startSpace(join(folder, 'team-space')),
  ];
  const log: string[] = [];
  const sync = createMaterialSync({
    spaces: { 'my-files': mine.space, 'team-space': team.space },
    ...(maxFiles && { maxFiles }),
    log: (line) => log.push(line),
  });
  const only = async (item: MaterialSyncItem) => {
    const [entry] = await sync.sync([item]);
    assert.ok(entry);
    return entry;
  };
  const copies = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && /materials/.test(entry.parentPath))
      .filter(({ parentPath, name }) => !/revoked/.test(parentPath) && !name.endsWith('.json'))
      .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'))
      .sort();
  return { mine, team, sync: sync.sync, service: sync, only, copies, log };
}

test('copies a folder with names for every operating system, and later only its changes', async (t) => {
  const { team, only, copies } = start(t, 5);
  team.put('reports', null, 'Re:ports. ');
  for (const [id, name] of [
    ['b', 'report'],
    ['a', 'Report'],
    ['c', '...'],
    ['d', '__proto__'],
    ['z', 'zz'],
  ] as const) {
    team.put(id, 'reports', name, `content of ${id}`);
  }
  // Git runs programs that the settings of a repository name.
  team.put('git', 'reports', '.G\u200cIT ');
  team.put('settings', 'git', 'config', 'secret');
  team.put('head', 'reports', 'HEAD', 'ref: refs/heads/main');
  team.put('inner', 'reports', 'in/ner');
  // In a file manager, this program would look like "invoiceexe.pdf".
  team.put('e', 'inner', 'invoice\u202efdp.exe', 'content of e');
  const entry = await only(REPORTS);
  assert.ok(entry.state === 'available' && 'files' in entry);
  assert.equal(entry.overLimit, 1);
  assert.match(entry.path, /Re_ports$/);
  assert.deepEqual(
    entry.files.map(({ path }) => path),
    ['_', 'Report', '__proto__', 'in_ner/invoice_fdp.exe', 'report (1)'],
  );
  assert.equal(readFileSync(join(entry.path, 'report (1)'), 'utf8'), 'content of b');

  team.ensured.length = 0;
  assert.deepEqual(await only(REPORTS), entry);
  assert.deepEqual(team.ensured, []);
  team.put('a', 'reports', 'Report', 'content of A');
  writeFileSync(join(entry.path, 'in_ner/invoice_fdp.exe'), 'content of E');
  // A partial file of an interrupted copy.
  writeFileSync(join(entry.path, `.${randomUUID()}.part`), 'half');
  const changed = await only(REPORTS);
  assert.deepEqual(team.ensured, ['a', 'e']);
  assert.notEqual('revision' in changed && changed.revision, entry.revision);
  team.put('z', null, 'zz', 'content of z');
  team.put('b', 'inner', 'report', 'content of b');
  await only(REPORTS);
  assert.equal(existsSync(join(entry.path, 'report (1)')), false);
  assert.equal(copies().length, 5);
});

test('a copy keeps its extension', async (t) => {
  const { team, only } = start(t);
  team.put('reports', null);
  for (const name of [`${'n'.repeat(130)}.docx`, 'plan.txt', 'Plan.txt']) {
    team.put(name, 'reports', name, name);
  }
  const entry = await only(REPORTS);
  assert.ok(entry.state === 'available' && 'files' in entry);
  assert.deepEqual(
    entry.files.map(({ path }) => path),
    ['Plan.txt', `${'n'.repeat(115)}.docx`, 'plan (1).txt'],
  );
});

test('a refused download does not remove the copies that are there', async (t) => {
  const { mine, team, only, copies } = start(t);
  team.put('reports', null);
  for (const id of ['a', 'b']) team.put(id, 'reports', id, id);
  await only(REPORTS);
  team.put('a', 'reports', 'a', 'new version');
  // The server refuses the token, but the user stays signed in.
  team.state.copy = { kind: 'signed-out' };
  const entry = await only(REPORTS);
  assert.equal(entry.state, 'stale');
  assert.deepEqual(copies(), ['a', 'b']);
  mine.put('plan', null, 'plan.txt', 'plan');
  mine.state.copy = { kind: 'signed-out' };
  assert.equal((await only(PLAN)).state, 'unavailable');
});

test('replaces a copied file by a folder with the same name', async (t) => {
  const { team, only, copies } = start(t);
  team.put('reports', null);
  team.put('a', 'reports', 'plans', 'a');
  await only(REPORTS);
  team.put('a', 'reports', 'old', 'a');
  team.put('folder', 'reports', 'plans');
  team.put('b', 'folder', 'b', 'b');
  const entry = await only(REPORTS);
  assert.deepEqual([entry.state, 'failed' in entry, copies()], ['available', false, ['a', 'b']]);
});

test('deletes copies of deleted files, and does not show them offline', async (t) => {
  const { mine, team, sync, service, only, copies } = start(t);
  mine.put('plan', null, 'plan.txt', 'plan');
  team.put('reports', null);
  for (const id of ['a', 'b']) team.put(id, 'reports', id, id);
  await sync([PLAN, REPORTS]);
  assert.deepEqual(copies(), ['a', 'b', 'plan']);
  team.remove('b');
  await sync([]);
  assert.deepEqual(copies(), ['plan']);
  team.state.listing = 'offline';
  const gone = { ...REPORTS, state: 'unavailable', reason: 'not-found' };
  assert.deepEqual(await only(REPORTS), { ...gone, reason: 'offline' });
  team.state.listing = 'live';
  assert.equal((await only(REPORTS)).state, 'available');
  team.state.listing = 'offline';
  assert.equal((await only(REPORTS)).state, 'stale');

  team.state.listing = 'forbidden';
  assert.deepEqual(await only(REPORTS), gone);
  team.state.listing = 'failed';
  assert.deepEqual(await only(REPORTS), gone);
  team.state.listing = 'live';
  assert.equal((await only(REPORTS)).state, 'available');
  // If the user deletes a file in this app, its copies go at once, even offline.
  await service.revoke('team-space', { slug: 'juniper', userId: 'mei' }, ['a']);
  assert.deepEqual(copies(), ['plan']);
  // A deleted file does not make a refresh fail.
  mine.remove('plan');
  await service.refreshPersonal();
  assert.deepEqual(copies(), []);
});

test('keeps the older version if the new one cannot be downloaded or saved', async (t) => {
  const { mine, service, only, copies } = start(t);
  mine.put('plan', null, 'plan.txt', 'one');
  await only(PLAN);
  mine.put('plan', null, 'plan.txt', 'three');
  const older = { kind: 'ok', path: '/nowhere/at/all', size: 5, hit: true } as const;
  for (const copy of [older, { kind: 'offline' } as const]) {
    mine.state.copy = copy;
    const entry = await only(PLAN);
    assert.ok(entry.state === 'stale' && 'size' in entry);
    assert.equal(readFileSync(entry.path, 'utf8'), 'one');
  }
  await assert.rejects(service.refreshPersonal(), /Personal material refresh incomplete/);
  assert.deepEqual(copies(), ['one']);
  mine.state.copy = undefined;
  await service.refreshPersonal();
  assert.deepEqual(copies(), ['three']);
  mine.put('plan', null, 'plan.txt', 'x');
  Object.assign(mine.state, { copy: { kind: 'not-found' } });
  rmSync(Object(await only(PLAN)).path);
  const entry = await only(PLAN);
  const failed = [{ path: 'plan.txt', reason: 'not-found' }];
  assert.deepEqual(entry, { ...PLAN, state: 'unavailable', reason: 'not-found', failed });
});

test('leaves no copies if the user signs out during a sync', async (t) => {
  const { mine, team, sync, copies } = start(t);
  mine.put('plan', null, 'plan.txt', 'plan');
  mine.put('other', null, 'other.txt', 'other');
  team.put('reports', null);
  mine.state.onEnsure = () => mine.signInAs('jonas');
  const other = { ...PLAN, ref: 'other' };
  const states = (await sync([PLAN, other, REPORTS])).map(({ state }) => state);
  assert.deepEqual(states, ['signed-out', 'signed-out', 'available']);
  assert.deepEqual(copies(), []);
});
