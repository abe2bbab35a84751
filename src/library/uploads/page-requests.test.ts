import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageRequestRegistry, RequestSender } from '../../common/page-channel.ts';
import type { DirectUploadOptions } from '../contracts.ts';
import { teamSpaceChannels } from '../page-api.ts';
import type { MyFileNode, MyFilesResult } from '../records.ts';
import { createTestOwner } from '../test-owner.ts';
import { registerMyFilesUploadIpcHandlers, registerUploadChoice } from './page-requests.ts';

const VERSION = 'a'.repeat(64);
const TARGET: MyFileNode = {
  id: 'f',
  kind: 'file',
  parentId: 'papers',
  name: 'Report.txt',
  byteSize: 1,
  mimeType: null,
  sha256: VERSION,
  createdAt: '2026-01-01',
  updatedAt: '2026-01-01',
};
const paths = (count: number) => Array.from({ length: count }, (_, index) => `/home/${index}`);

type Handler = (values: readonly unknown[], sender: RequestSender) => unknown;

/** Registers the page requests. `calls` returns the calls to the queue since the last time. */
function register(picked: readonly string[] = []) {
  const handlers = new Map<string, Handler>();
  let calls: string[] = [];
  const { owner, signInAs } = createTestOwner();
  const world = {
    picked,
    target: { kind: 'ok', value: undefined } as MyFilesResult<MyFileNode | undefined>,
    listed: new Set<string>() as ReadonlySet<string> | Error,
  };
  const requests: PageRequestRegistry = {
    handle: ({ channel }, handler) => void handlers.set(channel, handler),
  };
  const add = (
    found: readonly string[],
    parentId: string | null,
    { followLinks, root }: Pick<DirectUploadOptions, 'followLinks' | 'root'> = {},
  ) => {
    calls.push(
      `${found.length} into ${parentId}${followLinks === false ? `, no links out of ${root}` : ''}`,
    );
    return found.length;
  };
  const queue = {
    add,
    replace(path: string, { id }: MyFileNode) {
      calls.push(`${path} as ${id}`);
      return 1;
    },
    reject(names: readonly string[], parentId: string | null, failure: string) {
      if (names.length > 0) calls.push(`${names.length} ${failure}: ${names[0]} in ${parentId}`);
    },
    choose(...choice: readonly unknown[]) {
      calls.push(choice.join());
      return true;
    },
    retry: () => true,
    dismiss() {},
    snapshot: () => ({ uploads: [] }),
  };
  registerMyFilesUploadIpcHandlers({
    requests,
    channels: teamSpaceChannels,
    client: { owner },
    queue,
    pickFiles: async () => world.picked,
    pickReplaceFile: async () => world.picked[0],
    findReplaceTarget: async () => world.target,
    async indexedPaths() {
      if (world.listed instanceof Error) throw world.listed;
      return world.listed;
    },
    harnessHome: '/home',
    drop: async (found, parentId) => ({ queued: add(found, parentId) }),
    log: () => {},
  });
  registerUploadChoice(requests, queue);
  return {
    world,
    async ask(action: string, ...values: readonly unknown[]) {
      const handler = handlers.get(`library:team-space:${action}`);
      return handler?.(values, {} as RequestSender);
    },
    calls() {
      const latest = calls;
      calls = [];
      return latest;
    },
    signInAs,
  };
}

test('accepts up to 200 absolute paths from a page, and removes duplicates', async () => {
  const { ask, calls } = register();
  const refused: readonly (readonly [RegExp, string, ...unknown[]])[] = [
    [/At most 200 files/, 'upload-dropped', paths(201), null],
    [/absolute file path/, 'upload-dropped', ['a.txt'], null],
    [/null for the root/, 'upload-local', ['/a'], undefined],
    [/Parent folder id is required\.$/, 'upload-pick', ''],
    [/Invalid file version/, 'replace-pick', 'f', 'A'.repeat(64)],
    [/Invalid upload choice/, 'choose-upload', 'u', 'skip'],
    [/Upload id is required/, 'retry-upload'],
  ];
  for (const [reason, action, ...values] of refused) {
    await assert.rejects(ask(action, ...values), reason);
  }
  assert.deepEqual(calls(), []);
  assert.deepEqual(await ask('upload-dropped', ['/a', '/a'], 'papers'), { queued: 1 });
  assert.equal(await ask('choose-upload', 'u', 'update', 'f'), true);
  assert.deepEqual(calls(), ['1 into papers', 'u,update,f']);
});

test('every picked file gets a row, and none is uploaded for the next user', async () => {
  const { ask, calls, signInAs } = register(paths(250));
  assert.deepEqual(await ask('upload-pick', null), { queued: 200 });
  assert.deepEqual(calls(), ['200 into null', '50 too-many-files: 200 in null']);
  const picking = ask('upload-pick', null);
  signInAs('lena');
  assert.deepEqual(await picking, { queued: 0 });
  assert.deepEqual(calls(), []);
});

test('replaces a file only if it has the version that the user saw', async () => {
  const { world, ask, calls } = register();
  assert.deepEqual(await ask('replace-pick', 'f', VERSION), { queued: 0 });
  assert.deepEqual(calls(), []);
  world.picked = ['/home/edited.txt'];
  const found = (value?: MyFileNode) => ({ kind: 'ok', value }) as const;
  const targets = [
    [found(TARGET), 1, '/home/edited.txt as f'],
    [found({ ...TARGET, sha256: 'b'.repeat(64) }), 0, '1 replace-conflict: Report.txt in papers'],
    [found(), 0, '1 replace-conflict: edited.txt in null'],
    [{ kind: 'offline' }, 0, '1 offline: edited.txt in null'],
  ] as const;
  for (const [target, queued, line] of targets) {
    world.target = target;
    assert.deepEqual(await ask('replace-pick', 'f', VERSION), { queued });
    assert.deepEqual(calls(), [line]);
  }
});

test('uploads only those local files that the harness lists', async () => {
  const { world, ask, calls } = register();
  world.listed = new Set(['/b']);
  assert.deepEqual(await ask('upload-local', ['/a', '/b'], 'papers'), { queued: 1 });
  assert.deepEqual(calls(), ['1 not-indexed: a in papers', '1 into papers, no links out of /home']);
  world.listed = new Error('Harness is not running');
  assert.deepEqual(await ask('upload-local', ['/a', '/b'], 'papers'), { queued: 0 });
  assert.deepEqual(calls(), ['2 failed: a in papers']);
});
