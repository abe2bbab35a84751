import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DirectUploadOptions, DirectUploadResult } from '../../library/contracts.ts';
import type { MyFileNode, UploadFailure } from '../../library/records.ts';
import { sendMaterials } from './send-materials.ts';

const NODE = { mimeType: null, createdAt: '', updatedAt: '' };
const PRICES = { source: 'local', kind: 'folder', ref: '/prices', purpose: 'all' } as const;

/** A Team Space that says what it was asked to do. */
function start(nodes: readonly Partial<MyFileNode>[] = []) {
  const listed = nodes.map((node): MyFileNode => {
    const file = { kind: 'file', byteSize: 1, sha256: 'old' } as const;
    return { ...NODE, id: '', name: '', parentId: null, ...file, ...node };
  });
  const done: string[] = [];
  const refusals: UploadFailure[] = [];
  const state = { signedIn: true, files: 0 };

  const send = (
    others?: readonly string[],
    materials: Record<string, string> = {},
    ownFolders: readonly string[] = [],
  ) =>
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
              const folder = { kind: 'folder', byteSize: null, sha256: null } as const;
              return { kind: 'ok', value: { ...NODE, ...folder, id: name, parentId, name } };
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
        link: {
          ...{ workspaceAssistantId: 'a1', contentUpdatedAt: null, uploadedAt: 1 },
          materials: new Map(Object.entries(materials)),
        },
        ownFolders: new Set(ownFolders),
        others: others && new Set(others),
        isStillSignedIn: () => state.signedIn,
        onFileSent() {
          state.files += 1;
        },
        onSent: async () => {},
      },
    );
  return { send, done, refusals, state };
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
  assert.equal(await send([], { 'local:folder:/prices': 'mine' }), undefined);
  assert.deepEqual(done, ['replace a mine/a.txt', 'add mine/a.txt', 'add mine/b (2).txt']);
  assert.equal(state.files, 2);
});

test('a folder of the same name is only taken when it is known to be this assistant’s alone', async () => {
  const nodes = [...HOME, folder('found', 'home', 'prices')];
  for (const [own, others, made] of [
    [['found'], [], []],
    // A colleague's upload may be filling it at this moment.
    [[], [], ['make home/prices (2)']],
    [['found'], ['found'], ['make home/prices (2)']],
    [['found'], undefined, ['make home/prices (2)']],
  ] as const) {
    const { send, done } = start(nodes);
    assert.equal(await send(others, {}, own), undefined);
    assert.deepEqual(
      done.filter((step) => step.startsWith('make')),
      made,
    );
  }
});

test('nothing goes on in the name of somebody else', async () => {
  const { send, done, state } = start();
  Object.defineProperty(state, 'signedIn', { get: () => state.files === 0 });
  const failure = await send([]);
  assert.equal(failure?.reason, 'signed-out');
  assert.equal(done.filter((step) => step.startsWith('add')).length, 1);
});
