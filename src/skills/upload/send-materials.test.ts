import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DirectUploadOptions, DirectUploadResult } from '../../library/contracts.ts';
import type { MyFileNode, UploadFailure } from '../../library/records.ts';
import { sendMaterials } from './send-materials.ts';

const NODE = { mimeType: null, createdAt: '', updatedAt: '' };
const PRICES = { source: 'local', kind: 'folder', ref: '/prices', purpose: 'all' } as const;

/** A Team Space that says what it was asked to do. */
function start(nodes: readonly Partial<MyFileNode>[] = [], contents = new Map<string, string>()) {
  const listed = nodes.map((node): MyFileNode => {
    const file = { kind: 'file', byteSize: 1, sha256: 'old' } as const;
    return { ...NODE, id: '', name: '', parentId: null, ...file, ...node };
  });
  const done: string[] = [];
  const refusals: UploadFailure[] = [];
  const placed: string[] = [];
  /** Folders that a colleague makes right before. */
  const overtaking: string[] = [];
  const state = { signedIn: true, files: 0 };

  const send = (sent: Readonly<Record<string, string>> = {}) =>
    sendMaterials(
      [
        {
          material: PRICES,
          name: 'prices',
          files: ['a.txt', 'b.txt'].map((name) => ({
            ...{ segments: [name], target: [name], size: 1 },
            origin: { kind: 'local', path: `/prices/${name}`, sha256: 'new' },
          })),
        },
      ],
      {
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
              done.push(`make ${parentId}/${name}`);
              const made = { ...NODE, ...folder(name, parentId, name) };
              if (overtaking[0] !== name) return { kind: 'ok', value: made };
              overtaking.shift();
              listed.push({ ...made, id: `their ${name}` });
              return { kind: 'name-conflict' };
            },
            async uploadFile(
              _path: string,
              parentId: string | null,
              _signal?: AbortSignal,
              { name = '', replace }: DirectUploadOptions = {},
            ): Promise<DirectUploadResult> {
              done.push(`${replace ? `replace ${replace.id}` : 'add'} ${parentId}/${name}`);
              const failure = refusals.shift();
              if (failure) return { kind: 'failed', failure };
              const file = { kind: 'file', byteSize: 1, sha256: 'new' } as const;
              return { kind: 'uploaded', node: { ...NODE, ...file, id: name, parentId, name } };
            },
          },
        },
        assistantName: 'Quotes',
        sent: new Map(Object.entries(sent)),
        others: undefined,
        contents,
        isStillSignedIn: () => state.signedIn,
        onFileSent() {
          state.files += 1;
        },
        onPlaced: async (_, nodeId) => void placed.push(nodeId),
      },
    );
  return { send, done, refusals, placed, overtaking, state };
}

const folder = (id: string, parentId: string | null, name: string) =>
  ({ id, parentId, name, kind: 'folder', byteSize: null, sha256: null }) as const;
const HOME = [folder('root', null, '助手资料'), folder('home', 'root', 'Quotes')];

test('what was sent before is replaced, and what has changed there meanwhile stays beside it', async () => {
  const { send, done, refusals, state } = start([
    ...HOME,
    folder('mine', 'home', 'prices'),
    { id: 'a', parentId: 'mine', name: 'a.txt' },
    // A folder has the name of the other file.
    folder('b', 'mine', 'b.txt'),
  ]);
  refusals.push('replace-conflict');
  assert.equal(await send({ 'local:folder:/prices': 'mine' }), undefined);
  assert.deepEqual(done, ['replace a mine/a.txt', 'add mine/a.txt', 'add mine/b (2).txt']);
  assert.equal(state.files, 2);
});

test('what a colleague has changed there stays, until it changes here too', async () => {
  const theirs = [
    { id: 'a', parentId: 'mine', name: 'a.txt' },
    { id: 'b', parentId: 'mine', name: 'b.txt' },
  ];
  const sent = new Map([
    ['a', 'new'],
    ['b', 'before'],
  ]);
  const { send, done } = start([...HOME, folder('mine', 'home', 'prices'), ...theirs], sent);
  assert.equal(await send({ 'local:folder:/prices': 'mine' }), undefined);
  assert.deepEqual(done, ['replace b mine/b.txt']);
});

test('a colleague who uploads an assistant of that name at the same moment has a folder of their own', async () => {
  const { send, done, placed, overtaking } = start([folder('root', null, '助手资料')]);
  overtaking.push('Quotes', 'prices');
  assert.equal(await send(), undefined);
  assert.deepEqual(done, [
    'make root/Quotes',
    'make their Quotes/prices',
    'make their Quotes/prices (2)',
    'add prices (2)/a.txt',
    'add prices (2)/b.txt',
  ]);
  assert.deepEqual(placed, ['prices (2)']);
});

test('nothing goes on in the name of somebody else', async () => {
  const { send, done, state } = start();
  Object.defineProperty(state, 'signedIn', { get: () => state.files === 0 });
  const failure = await send();
  assert.equal(failure?.reason, 'signed-out');
  assert.equal(done.filter((step) => step.startsWith('add')).length, 1);
});
