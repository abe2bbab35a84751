import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DirectUploadOptions, DirectUploadResult } from '../../library/contracts.ts';
import type { MyFileNode, UploadFailure } from '../../library/records.ts';
import type { SentFiles } from './links.ts';
import { createNodeTree } from './node-tree.ts';
import { type MaterialToSend, sendMaterials } from './send-materials.ts';
import type { SurveyedFile } from './survey.ts';

const NODE = { mimeType: null, createdAt: '', updatedAt: '' };
const PRICES: MaterialToSend = {
  material: { source: 'local', kind: 'folder', ref: '/prices', purpose: 'all' },
  name: 'prices',
  files: ['a.txt', 'b.txt'].map((name) => localFile(`/prices/${name}`, [name])),
};

function localFile(path: string, segments: readonly string[]): SurveyedFile {
  return { segments, target: segments, size: 1, origin: { kind: 'local', path, sha256: 'new' } };
}

function singleFile(name: string): MaterialToSend {
  const ref = `/lists/${name}`;
  return {
    material: { source: 'local', kind: 'file', ref, purpose: 'all' },
    name,
    files: [localFile(ref, [])],
  };
}

/** Creates a Team Space that records its requests. */
function start(
  nodes: readonly Partial<MyFileNode>[] = [],
  sentFiles: SentFiles = new Map(),
  others: ReadonlySet<string> = new Set(),
  /** The files that the user has seen in the plan. */
  confirmed = nodes,
) {
  const listed = nodes.map(nodeOf);
  const done: string[] = [];
  const refusals: UploadFailure[] = [];
  /** Files that the server names as duplicates of the next uploads. */
  const duplicates: Partial<MyFileNode>[] = [];
  const placed: string[] = [];
  /** Folders that a colleague creates just before the upload does. */
  const createdFirst: string[] = [];
  const state = { signedIn: true, files: 0, lostResponses: 0 };

  const send = (
    sent: Readonly<Record<string, string>> = {},
    materials: readonly MaterialToSend[] = [PRICES],
  ) =>
    sendMaterials(materials, {
      spaces: {
        myFiles: {
          list: async () => ({ kind: 'failed' }),
          ensure: async () => ({ kind: 'failed' }),
        },
        teamSpace: {
          list: async () => ({
            kind: 'live',
            listing: { nodes: listed, usage: { usedBytes: 0, quotaBytes: 0, maxFileBytes: 0 } },
          }),
          async createFolder(parentId, name) {
            done.push(`create ${parentId}/${name}`);
            const made = { ...NODE, ...folder(name, parentId, name) };
            if (state.lostResponses > 0) {
              state.lostResponses -= 1;
              listed.push(made);
              return { kind: 'offline' };
            }
            if (createdFirst[0] !== name) return { kind: 'ok', value: made };
            createdFirst.shift();
            listed.push({ ...made, id: `their ${name}` });
            return { kind: 'name-conflict' };
          },
          async uploadFile(
            _path: string,
            parentId: string | null,
            _signal?: AbortSignal,
            { name = '', namePolicy, replace, followLinks }: DirectUploadOptions = {},
          ): Promise<DirectUploadResult> {
            // The agent may have replaced the file by a link since the materials were listed.
            assert.equal(followLinks, false);
            const verb = replace ? `replace ${replace.id}` : namePolicy ? 'add another' : 'add';
            done.push(`${verb} ${parentId}/${name}`);
            const present = listed.find(({ id }) => id === replace?.id);
            if (present?.sha256 !== replace?.sha256) {
              return { kind: 'failed', failure: 'replace-conflict' };
            }
            const duplicate = duplicates.shift();
            if (duplicate) return { kind: 'skipped', existing: nodeOf(duplicate) };
            const failure = refusals.shift();
            if (failure) return { kind: 'failed', failure };
            const file = { kind: 'file', byteSize: 1, sha256: 'new' } as const;
            return { kind: 'uploaded', node: { ...NODE, ...file, id: name, parentId, name } };
          },
        },
      },
      assistantName: 'Quotes',
      earlierNodes: new Map(Object.entries(sent)),
      materialsOfOthers: others,
      sentFiles,
      confirmedTree: createNodeTree(confirmed.map(nodeOf)),
      teamMaterials: new Set(['picked']),
      isStillSignedIn: () => state.signedIn,
      onSending: async () => {},
      onFileSent() {
        state.files += 1;
      },
      onPlaced: async (_, nodeId) => void placed.push(nodeId),
    });
  return { send, done, refusals, duplicates, placed, createdFirst, state };
}

function nodeOf(fields: Partial<MyFileNode>): MyFileNode {
  const file = { kind: 'file', byteSize: 1, sha256: 'old' } as const;
  return { ...NODE, id: '', name: '', parentId: null, ...file, ...fields };
}

const folder = (id: string, parentId: string | null, name: string) =>
  ({ id, parentId, name, kind: 'folder', byteSize: null, sha256: null }) as const;
const HOME = [folder('root', null, '助手资料'), folder('home', 'root', 'Quotes')];

test('replaces the files of an earlier upload, and keeps files that a colleague has changed', async () => {
  const { send, done, refusals, state } = start([
    ...HOME,
    folder('mine', 'home', 'prices'),
    { id: 'a', parentId: 'mine', name: 'a.txt' },
    // This folder has the same name as the other file.
    folder('b', 'mine', 'b.txt'),
  ]);
  refusals.push('replace-conflict');
  assert.equal(await send({ 'local:folder:/prices': 'mine' }), undefined);
  assert.deepEqual(done, ['replace a mine/a.txt', 'add mine/a.txt', 'add mine/b (2).txt']);
  assert.equal(state.files, 2);
});

test('keeps using its folder after the assistant was renamed', async () => {
  const { send, done } = start(
    [
      ...HOME,
      folder('former', 'root', 'Offers'),
      folder('mine', 'former', 'prices'),
      { id: 'a', parentId: 'mine', name: 'a.txt', sha256: 'theirs' },
      { id: 'b', parentId: 'mine', name: 'b.txt', sha256: 'new' },
    ],
    new Map([['a', { sha256: 'new' }]]),
  );
  assert.equal(await send({ 'local:folder:/prices': 'mine' }), undefined);
  assert.deepEqual(done, []);
});

test('keeps a colleague’s version until the local file changes too', async () => {
  const theirs = [
    { id: 'a', parentId: 'mine', name: 'a.txt' },
    { id: 'b', parentId: 'mine', name: 'b.txt' },
  ];
  const sent = new Map([
    ['a', { sha256: 'new' }],
    ['b', { sha256: 'before' }],
  ]);
  const { send, done } = start([...HOME, folder('mine', 'home', 'prices'), ...theirs], sent);
  assert.equal(await send({ 'local:folder:/prices': 'mine' }), undefined);
  assert.deepEqual(done, ['replace b mine/b.txt']);
});

test('keeps versions that colleagues have saved since the user confirmed the upload', async () => {
  const folders = [...HOME, folder('mine', 'home', 'prices')];
  const file = { id: 'a', parentId: 'mine', name: 'a.txt' };
  const now = [...folders, { ...file, sha256: 'theirs' }, { ...file, id: 'b', name: 'b.txt' }];
  const { send, done } = start(now, new Map(), undefined, [...folders, file]);
  assert.equal(await send({ 'local:folder:/prices': 'mine' }), undefined);
  assert.deepEqual(done, ['replace a mine/a.txt', 'add mine/a.txt', 'add mine/b.txt']);
});

test('uses another folder if a colleague uploads an assistant with the same name at the same time', async () => {
  const { send, done, placed, createdFirst } = start([folder('root', null, '助手资料')]);
  createdFirst.push('Quotes', 'prices');
  assert.equal(await send(), undefined);
  assert.deepEqual(done, [
    'create root/Quotes',
    'create their Quotes/prices',
    'create their Quotes/prices (2)',
    'add prices (2)/a.txt',
    'add prices (2)/b.txt',
  ]);
  assert.deepEqual(placed, ['prices (2)']);
});

test('after a lost response, uses the assistant’s folder, but no other one for a material', async () => {
  const { send, done, state, placed } = start();
  state.lostResponses = 3;
  for (const _ of ['助手资料', 'Quotes', 'prices']) {
    assert.equal((await send())?.reason, 'offline');
  }
  assert.equal(await send(), undefined);
  assert.deepEqual(done, [
    'create null/助手资料',
    'create 助手资料/Quotes',
    'create Quotes/prices',
    'create Quotes/prices (2)',
    'add prices (2)/a.txt',
    'add prices (2)/b.txt',
  ]);
  assert.deepEqual(placed, ['prices (2)']);
});

test('uses a duplicate from another folder only for one single file', async () => {
  const { send, done, duplicates, placed } = start(HOME);
  const elsewhere = { id: 'there', parentId: 'handbook', name: 'list.txt' };
  const files = ['one.txt', 'two.txt', 'three.txt'].map(singleFile);
  duplicates.push(elsewhere, elsewhere);
  assert.equal(await send({}, files), undefined);
  // The assistant already uses this duplicate as a material from Team Space.
  duplicates.push({ ...elsewhere, id: 'picked' });
  assert.equal(await send({}, [singleFile('four.txt')]), undefined);
  // Another assistant with the same name has this copy, and may change it.
  duplicates.push({ id: 'copy', parentId: 'home', name: 'five.txt' });
  assert.equal(await send({}, [singleFile('five.txt')]), undefined);
  assert.deepEqual(done, [
    'add home/one.txt',
    'add home/two.txt',
    'add another home/two.txt',
    'add home/three.txt',
    'add home/four.txt',
    'add another home/four.txt',
    'add home/five.txt',
    'add another home/five.txt',
  ]);
  assert.deepEqual(placed, ['there', 'two.txt', 'three.txt', 'four.txt', 'five.txt']);

  done.length = 0;
  duplicates.push(elsewhere);
  assert.equal(await send(), undefined);
  assert.deepEqual(done.slice(1, 3), ['add prices/a.txt', 'add another prices/a.txt']);
  duplicates.push(elsewhere, elsewhere);
  assert.deepEqual(await send(), { reason: 'failed', material: 'prices/a.txt' });
});

test('never replaces a file outside the folder for uploaded materials', async () => {
  const { send, done } = start([...HOME, { id: 'theirs', parentId: null, name: 'list.txt' }]);
  assert.equal(
    await send({ 'local:file:/lists/list.txt': 'theirs' }, [singleFile('list.txt')]),
    undefined,
  );
  assert.deepEqual(done, ['add home/list.txt']);
});

test('shortens the name of a material before its extension', async () => {
  const { send, done } = start([
    ...HOME,
    { id: 'long', parentId: 'home', name: `${'n'.repeat(240)}.txt` },
  ]);
  const name = `${'n'.repeat(250)}.txt`;
  const sent = { [`local:file:/lists/${name}`]: 'long' };
  assert.equal(await send(sent, [singleFile(name)]), undefined);
  assert.deepEqual(done, [`add home/${'n'.repeat(196)}.txt`]);
});

test('stops once the user has signed out', async () => {
  const { send, done, state } = start();
  Object.defineProperty(state, 'signedIn', { get: () => state.files === 0 });
  const failure = await send();
  assert.equal(failure?.reason, 'signed-out');
  assert.equal(done.filter((step) => step.startsWith('add')).length, 1);
});
