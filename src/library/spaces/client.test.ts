import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createScriptedSession, SIGNED_IN } from '../../account/test-session.ts';
import type { FetchOptions } from '../../platform/platform.ts';
import { createMyFilesClient, createTeamSpaceClient } from './client.ts';

const TIMES = { createdAt: '2026-01-01T00:00:00Z' };
const FOLDER = { id: 'f', kind: 'folder', parentId: null, name: 'Papers', ...TIMES };
const FILE = { id: 'a/b', kind: 'file', parentId: 'f', name: 'a.txt', sha256: 'abc', ...TIMES };
const USAGE = { usedBytes: 1, quotaBytes: 2, maxFileBytes: 0 };

/** Returns the given responses one after another, and records the requests. */
function server(...responses: readonly (readonly [status: number, body?: unknown])[]) {
  const requests: string[] = [];
  const left = [...responses];
  const signedIn = { ...SIGNED_IN, user: { id: 'mei' }, workspaceSlug: 'juniper' };
  const { session, change } = createScriptedSession(signedIn);
  const access = {
    appOrigin: 'https://app.test/',
    session: { ...session, refreshAccessToken: async () => 'renewed' },
    async request(url: string, { method, body = '' }: FetchOptions = {}) {
      requests.push(
        `${method} ${url.replace('https://app.test/s/juniper/api', '')} ${body}`.trim(),
      );
      const response = left.shift();
      if (!response) throw new Error('No connection');
      const [status, content] = response;
      return new Response(JSON.stringify(content) ?? null, { status });
    },
  };
  return {
    requests,
    myFiles: createMyFilesClient(access),
    teamSpace: createTeamSpaceClient(access),
    leaveWorkspace: () => change({ ...signedIn, workspaceSlug: undefined }),
  };
}

test('leaves out invalid files of a listing, and rejects a listing without its usage', async () => {
  const nodes = [
    { ...FOLDER, byteSize: 5, updatedAt: '' },
    { ...FILE, id: 'gone', status: 'deleted' },
    { ...FILE, id: 'nowhere', parentId: undefined },
    { ...FILE, byteSize: -1, mimeType: '' },
    null,
  ];
  const { myFiles } = server(
    [200, { nodes, usage: USAGE, canWrite: 'yes' }],
    [200, { nodes, usage: { ...USAGE, maxFileBytes: undefined } }],
  );
  const none = { byteSize: null, mimeType: null, updatedAt: TIMES.createdAt };
  assert.deepEqual(await myFiles.list(), {
    kind: 'ok',
    value: {
      nodes: [
        { ...FOLDER, ...none, sha256: null },
        { ...FILE, ...none },
      ],
      usage: USAGE,
    },
  });
  assert.deepEqual(await myFiles.list(), { kind: 'failed' });
});

test('sends changes to the right address, and nothing for an id that would change the path', async () => {
  const { myFiles, requests } = server(
    [201, { folder: FOLDER }],
    [200, { node: FILE }],
    [200, { node: { ...FILE, status: 'deleted' } }],
    [204],
    [200],
  );
  assert.equal((await myFiles.createFolder(null, 'Papers')).kind, 'ok');
  assert.equal((await myFiles.update('a/b', { parentId: null })).kind, 'ok');
  assert.equal((await myFiles.update('a/b', { name: 'b' })).kind, 'failed');
  assert.deepEqual(await myFiles.remove('a/b'), { kind: 'ok', value: null });
  assert.equal((await myFiles.remove('f')).kind, 'failed', 'no object, and no 204');
  for (const id of ['.', '..', '\ud83d']) {
    assert.deepEqual(await myFiles.remove(id), { kind: 'not-found' });
  }
  assert.deepEqual(requests, [
    'POST /my-files/folders {"parentId":null,"name":"Papers"}',
    'PATCH /my-files/a%2Fb {"parentId":null}',
    'PATCH /my-files/a%2Fb {"name":"b"}',
    'DELETE /my-files/a%2Fb',
    'DELETE /my-files/f',
  ]);
});

test('a failure is determined by the status, then by the error code', async () => {
  const cases = [
    [403, 'name_conflict', 'forbidden', 'forbidden'],
    [428, undefined, 'profile-incomplete', 'profile-incomplete'],
    [409, 'name_conflict', 'name-conflict', 'name-conflict'],
    [400, 'team_space_forbidden', 'failed', 'forbidden'],
    [400, 'constructor', 'failed', 'failed'],
    [404, undefined, 'failed', 'failed'],
  ] as const;
  for (const [status, error, inMyFiles, inTeamSpace] of cases) {
    const { myFiles, teamSpace } = server([status, { error, left: 1 }], [status, { error }]);
    assert.deepEqual(await myFiles.call('POST', ['uploads'], {}), {
      kind: inMyFiles,
      body: { ...(error && { error }), left: 1 },
    });
    assert.deepEqual(await teamSpace.remove('a'), { kind: inTeamSpace });
  }
  const { myFiles, requests, leaveWorkspace } = server([401], [401]);
  assert.deepEqual(await myFiles.list(), { kind: 'signed-out' });
  assert.deepEqual(await myFiles.list(), { kind: 'offline' }, 'no response');
  const { signal, ...owner } = myFiles.owner() ?? assert.fail();
  assert.deepEqual(owner, { slug: 'juniper', userId: 'mei' });
  leaveWorkspace();
  assert.deepEqual(await myFiles.list(), { kind: 'signed-out' });
  assert.equal(myFiles.owner(), null);
  assert.equal(signal.aborted, true);
  assert.equal(requests.length, 3);
});
