import assert from 'node:assert/strict';
import { rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith, withUnreadableFiles } from '../../../tests/support/folder.ts';
import { SIGNED_IN } from '../../account/test-session.ts';
import { sha256Of } from '../../common/sha256.ts';
import type { MyFileNode, MyFilesListResult } from '../../library/records.ts';
import type { WorkspaceAssistantsRead } from '../assistants/cache-file.ts';
import type { SentFiles, UploadLink } from './links.ts';
import { prepareUpload, type UploadPlannerOptions } from './plan.ts';
import { absolutePathsIn } from './plan-items.ts';

const MATERIAL = { source: 'local', kind: 'folder', purpose: 'prices' };

function node(id: string, parentId: string | null, name: string, content?: string): MyFileNode {
  const isFile = content !== undefined;
  return {
    id,
    parentId,
    name,
    kind: isFile ? 'file' : 'folder',
    mimeType: null,
    createdAt: '',
    updatedAt: '',
    byteSize: isFile ? content.length : null,
    sha256: isFile ? sha256Of(content) : null,
  };
}

/**
 * Creates a user whose assistant has a local folder as material, and everything that a plan reads.
 */
function start(t: TestContext) {
  const folder = folderWith(t, {
    'a.txt': 'aaaa',
    'in/b.txt': 'bb',
    'node_modules/x': '',
    '.x': '',
  });
  const state = {
    assistant: {
      source: 'personal',
      id: 'mine',
      name: ' Quotes ',
      description: '',
      instructions: '',
      connectorIds: [],
      skillNames: [],
      materials: [{ ...MATERIAL, ref: folder }] as readonly object[],
    },
    link: undefined as UploadLink | undefined,
    sent: new Map<string, string>(),
    sentFiles: new Map() as SentFiles,
    linked: { kind: 'failed' } as Awaited<ReturnType<UploadPlannerOptions['client']['read']>>,
    nodes: [] as readonly MyFileNode[],
    usage: { usedBytes: 90, quotaBytes: 100, maxFileBytes: 0 },
    isOnline: true,
    read: { kind: 'unreadable', message: '' } as WorkspaceAssistantsRead,
    refreshed: { kind: 'absent' } as WorkspaceAssistantsRead,
  };
  const list = async (): Promise<MyFilesListResult> => ({
    kind: 'live',
    listing: { nodes: state.nodes, usage: state.usage },
  });
  const options: UploadPlannerOptions = {
    readRecord: async () => ({ kind: 'ok', assistant: state.assistant }),
    skills: { resolve: async () => new Map() },
    links: {
      get: async () => state.link,
      materials: async () => state.sent,
      sentFiles: async () => state.sentFiles,
      publishedSkills: async () => new Map(),
    },
    client: { read: async () => state.linked },
    materials: { teamSpace: { list }, myFiles: { list } },
    session: {
      getState: () => ({ ...SIGNED_IN, user: { id: 'mei' }, workspaceSlug: 'juniper' }),
    },
    isOnline: () => state.isOnline,
    async refreshWorkspace() {
      state.read = state.refreshed;
      return { kind: 'kept', message: '' };
    },
    readWorkspaceAssistants: async () => state.read,
    log: () => {},
  };
  const plan = async () => {
    const answer = await prepareUpload(options, 'mine');
    assert.ok(answer.kind === 'ok', JSON.stringify(answer));
    return answer;
  };
  return { folder, state, plan, ask: (id: string) => prepareUpload(options, id) };
}

test('counts only files that Team Space does not have, and gets a new digest with every change', async (t) => {
  const { folder, state, plan } = start(t);
  const { plan: first } = await plan();
  assert.deepEqual(
    first.items.map(({ status, reason }) => `${status} ${reason}`),
    ['ok create', 'ok local'],
  );
  assert.deepEqual(first.totals, { fileCount: 2, byteSize: 6 });
  assert.equal((await plan()).plan.digest, first.digest);

  state.nodes = [node('f', null, 'Prices'), node('a', 'f', 'a.txt', 'aaaa'), node('in', 'f', 'in')];
  const materials = new Map([[`local:folder:${folder}`, 'f']]);
  state.sent = materials;
  // An interrupted upload neither changes the plan nor counts against the storage again.
  state.usage = { ...state.usage, quotaBytes: 92 };
  assert.equal((await plan()).plan.digest, first.digest);
  state.link = { workspaceAssistantId: 'a1', contentUpdatedAt: 'v1', materials, uploadedAt: 1 };
  assert.deepEqual((await plan()).plan.totals, { fileCount: 1, byteSize: 2 });
  // A new version of the same size must be sent, but needs no more storage.
  writeFileSync(join(folder, 'a.txt'), 'aaab');
  const changed = (await plan()).plan;
  assert.deepEqual([changed.totals.fileCount, changed.blocked], [2, false]);
  state.usage = { ...state.usage, quotaBytes: 91 };
  const [, full] = (await plan()).plan.items;
  assert.deepEqual([full?.status, full?.reason], ['block', 'quota-exceeded']);
  state.usage = { ...state.usage, quotaBytes: 100, maxFileBytes: 3 };
  const tooLarge = Object((await plan()).plan.items[1]);
  assert.deepEqual([tooLarge.reason, tooLarge.file], ['file-too-large', 'a.txt']);
  rmSync(folder, { recursive: true });
  assert.equal((await plan()).plan.items[1]?.reason, 'missing');
});

test('warns before an upload replaces what a colleague has changed', async (t) => {
  const { folder, state, plan } = start(t);
  const material = async () => {
    const { status, reason, overwritten } = Object((await plan()).plan.items[1]);
    return [status, reason, overwritten?.join()];
  };
  const untouched = ['ok', 'local', undefined];
  state.sent = new Map([[`local:folder:${folder}`, 'f']]);
  state.nodes = [node('f', null, 'Prices'), node('a', 'f', 'a.txt', 'theirs')];
  // The former version of the app has not remembered what it has sent.
  assert.deepEqual(await material(), ['warn', 'local', 'a.txt']);
  for (const [sent, expected] of [
    [{ sha256: sha256Of('before') }, ['warn', 'local', 'a.txt']],
    [{ sha256: sha256Of('theirs') }, untouched],
    [{ sha256: sha256Of('before'), replaces: sha256Of('theirs') }, untouched],
    // The colleague's version stays, because the local file is the one that was sent.
    [{ sha256: sha256Of('aaaa') }, untouched],
  ] as const) {
    state.sentFiles = new Map([['a', sent]]);
    assert.deepEqual(await material(), expected);
  }

  state.nodes = [...state.nodes, node('in', 'f', 'in'), node('b', 'in', 'b.txt', 'theirs')];
  state.sentFiles = new Map();
  assert.deepEqual(await material(), ['warn', 'local', 'a.txt,in/b.txt']);

  // Another change while the user decides needs another answer.
  const { digest } = (await plan()).plan;
  state.nodes = [node('f', null, 'Prices'), node('a', 'f', 'a.txt', 'theirs again')];
  assert.notEqual((await plan()).plan.digest, digest);
  // The upload would find the file under these names, too.
  state.nodes = [node('f', null, 'Prices'), node('a', 'f', 'A.txt', 'theirs')];
  assert.deepEqual(await material(), ['warn', 'local', 'a.txt']);
  state.nodes = [
    node('f', null, 'Prices'),
    node('other', 'f', 'a.txt'),
    node('a', 'f', 'a (2).txt', 'theirs'),
  ];
  assert.deepEqual(await material(), ['warn', 'local', 'a.txt']);
});

test('numbers files whose names would be equal in Team Space', async (t) => {
  const { folder, plan } = start(t);
  for (const name of ['a.txt ', 'A.txt']) writeFileSync(join(folder, name), name);
  const { facts } = await plan();
  const [survey] = facts.surveys.values();
  assert.ok(survey?.kind === 'files');
  assert.deepEqual(
    survey.files.map(({ target }) => target.join('/')),
    ['A.txt', 'a (2).txt', 'a (3).txt', 'in/b.txt'],
  );
});

test('makes a plan although a file cannot be read', async (t) => {
  const { state, plan } = start(t);
  // Even root cannot read this file.
  const unreadable = { ...MATERIAL, kind: 'file', ref: '/proc/self/mem' };
  state.assistant = { ...state.assistant, materials: [...state.assistant.materials, unreadable] };
  assert.deepEqual(
    (await plan()).plan.items.map(({ reason }) => reason),
    ['create', 'local', 'local'],
  );
});

test('blocks materials that colleagues would not get', async (t) => {
  const { folder, state, plan } = start(t);
  const material = async () => {
    const { status, reason, limitBytes, file } = Object((await plan()).plan.items[1]);
    return [status, reason, limitBytes, file];
  };
  const limit = 100 * 1024 * 1024;
  state.usage = { usedBytes: 0, quotaBytes: 10 * limit, maxFileBytes: 2 * limit };
  truncateSync(join(folder, 'a.txt'), limit);
  assert.deepEqual(await material(), ['ok', 'local', undefined, undefined]);
  truncateSync(join(folder, 'a.txt'), limit + 1);
  assert.deepEqual(await material(), ['block', 'file-too-large', limit, 'a.txt']);

  // The same limit applies to files that are already in Team Space.
  const { materials } = state.assistant;
  const video = { ...node('video', 'talks', 'talk.mp4', ''), byteSize: limit + 1 };
  state.nodes = [node('talks', null, 'Talks'), video];
  const talks = { ...MATERIAL, source: 'team-space', ref: 'talks' };
  state.assistant = { ...state.assistant, materials: [talks] };
  assert.deepEqual(await material(), ['warn', 'file-too-large', limit, 'talk.mp4']);
  const talk = { ...talks, kind: 'file', ref: 'video' };
  state.assistant = { ...state.assistant, materials: [talk] };
  assert.deepEqual(await material(), ['block', 'file-too-large', limit, 'video']);
  state.assistant = { ...state.assistant, materials };

  writeFileSync(join(folder, 'a.txt'), 'aaaa');
  await withUnreadableFiles(folder, ['in'], async () => {
    assert.deepEqual(await material(), ['block', 'missing', undefined, 'in']);
  });
  state.assistant = { ...state.assistant, materials: [{ ...MATERIAL, ref: join(folder, 'in') }] };
  await withUnreadableFiles(folder, ['in'], async () => {
    assert.deepEqual(await material(), ['block', 'missing', undefined, undefined]);
  });
});

test('sends a connector that is listed twice only once', async (t) => {
  const { state, plan } = start(t);
  Object.assign(state.assistant, { connectorIds: ['crm', 'mail', 'crm'] });
  assert.deepEqual((await plan()).record.connectorIds, ['crm', 'mail']);
});

test('blocks an assistant that is too long for the apps of colleagues', async (t) => {
  const { state, plan } = start(t);
  const target = async (changes: object) => {
    state.assistant = { ...state.assistant, ...changes };
    const { items, blocked } = (await plan()).plan;
    return [blocked, items[0]?.reason, Object(items[0]).excess];
  };
  const longest = { name: 'n'.repeat(40), instructions: 'i'.repeat(4000) };
  assert.deepEqual(await target(longest), [false, 'create', undefined]);
  const excess = [
    { field: 'name', length: 41, limit: 40 },
    { field: 'instructions', length: 4001, limit: 4000 },
  ];
  const longer = { name: 'n'.repeat(41), instructions: 'i'.repeat(4001) };
  assert.deepEqual(await target(longer), [true, 'too-long', excess]);
});

test('plans to create an assistant again if it was deleted from the workspace', async (t) => {
  const { state, plan } = start(t);
  state.link = {
    workspaceAssistantId: 'a1',
    contentUpdatedAt: 'v1',
    materials: new Map(),
    uploadedAt: 1,
  };
  const seen = (await plan()).plan;
  assert.equal(seen.items[0]?.reason, 'update');
  state.linked = { kind: 'gone' };
  const { plan: now, digestWhileLinked } = await plan();
  assert.deepEqual([now.items[0]?.status, now.items[0]?.reason], ['warn', 'recreate']);
  assert.equal(digestWhileLinked, seen.digest);
  assert.notEqual(now.digest, seen.digest);
});

test('makes no plan without permission, connection or a personal assistant', async (t) => {
  const { state, ask } = start(t);
  const cases = [
    ['a/b', {}, 'not-found'],
    ['other', {}, 'unavailable'],
    ['mine', { read: { kind: 'absent' } }, 'forbidden'],
    ['mine', { isOnline: false }, 'offline'],
  ] as const;
  for (const [id, change, reason] of cases) {
    Object.assign(state, change);
    assert.deepEqual(await ask(id), { kind: 'unavailable', reason });
  }
  // Right after a sign-in, the list with the permission is not loaded yet.
  Object.assign(state, { isOnline: true, refreshed: { kind: 'unreadable', message: '' } });
  assert.equal((await ask('mine')).kind, 'ok');
});

test('finds absolute paths in the instructions', () => {
  const long = `/home/mei/${'x'.repeat(100)}`;
  const text = `See /Users/mei/a.txt，then "C:\\Prices\\b.txt"\r\nor \\\\server\\share\\c (not /etc)\n${long}`;
  assert.deepEqual(absolutePathsIn(text), [
    { line: 1, excerpt: '/Users/mei/a.txt' },
    { line: 1, excerpt: 'C:\\Prices\\b.txt' },
    { line: 2, excerpt: '\\\\server\\share\\c' },
    { line: 3, excerpt: `${long.slice(0, 79)}…` },
  ]);
});
