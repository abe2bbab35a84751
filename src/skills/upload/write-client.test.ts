import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SIGNED_IN } from '../../account/test-session.ts';
import type { FetchOptions } from '../../platform/platform.ts';
import { createSkillPublishClient } from './publish.ts';
import {
  type AssistantDetail,
  changedFieldsOf,
  createWorkspaceAssistantsWriteClient,
} from './write-client.ts';

const FIELDS = {
  name: 'Quotes',
  description: '',
  instructions: 'Ask first.',
  connectorIds: ['crm'],
  skills: ['m1'],
  materials: [{ kind: 'file', nodeId: 'n1', purpose: 'prices' }],
} as const;

/** Creates a server that always returns this response and records the requests. */
function server(status: number, body?: object) {
  const requests: unknown[] = [];
  const access = {
    appOrigin: 'https://app.test',
    session: {
      getState: () => ({ ...SIGNED_IN, workspaceSlug: 'juniper' }),
      getAccessToken: async () => 'token',
      refreshAccessToken: async () => 'renewed',
    },
    async request(url: string, { method, body: sent }: FetchOptions = {}) {
      requests.push([method, url.replace('https://app.test/s/juniper/api', ''), sent]);
      if (status === 0) throw new Error('No connection');
      return new Response(JSON.stringify(body) ?? null, { status });
    },
  };
  return {
    requests,
    client: createWorkspaceAssistantsWriteClient(access),
    publish: createSkillPublishClient(access),
  };
}

test('distinguishes the responses to a write', async () => {
  const update = { id: 'a1', expectedUpdatedAt: 'v1' };
  const reference = { kind: 'skill', id: 'm1' };
  const changed = {
    error: 'assistant_changed',
    changedFields: ['name', 3],
    assistant: { updatedBy: { id: 'jonas' }, updatedAt: 'v2' },
  };
  const conflict = {
    changedFields: ['name'],
    updatedBy: { id: 'jonas', name: '' },
    updatedAt: 'v2',
  };
  const cases = [
    [200, { assistant: { id: 'a1' } }, { kind: 'ok', id: 'a1', contentUpdatedAt: null }],
    [200, { assistant: {} }, { kind: 'failed' }],
    [0, undefined, { kind: 'offline' }],
    [401, undefined, { kind: 'signed-out' }],
    [403, undefined, { kind: 'forbidden' }],
    [404, undefined, { kind: 'assistant-gone' }],
    [409, changed, { kind: 'assistant-changed', conflict }],
    [409, { error: 'other' }, { kind: 'failed' }],
    [400, { error: 'invalid_reference', reference }, { kind: 'invalid-reference', reference }],
    [400, { error: 'invalid_reference', reference: { kind: 'skill' } }, { kind: 'failed' }],
    [428, undefined, { kind: 'profile-incomplete' }],
  ] as const;
  for (const [status, body, expected] of cases) {
    assert.deepEqual(await server(status, body).client.write(FIELDS, update), expected);
  }
  assert.deepEqual(await server(404).client.write(FIELDS), { kind: 'failed' });

  const { client, requests } = server(500);
  await client.write(FIELDS, update);
  await client.write(FIELDS, { ...update, expectedUpdatedAt: null });
  const body = { ...FIELDS, origin: 'desk_upload' };
  assert.deepEqual(requests, [
    ['PUT', '/assistants/a1', JSON.stringify({ ...body, expectedUpdatedAt: 'v1' })],
    ['PUT', '/assistants/a1', JSON.stringify(body)],
  ]);
});

test('compares an update with the assistant on the server', async () => {
  const kept = { ...FIELDS, id: 'a1', updatedAt: 'v1', updatedBy: { id: 'mei', name: 'Mei' } };
  const read = await server(200, { assistant: { ...kept, skills: ['m1', 2] } }).client.read('a1');
  assert.ok(read.kind === 'ok');
  const { assistant }: { assistant: AssistantDetail } = read;
  assert.deepEqual([assistant.contentUpdatedAt, assistant.contentUpdatedBy?.id], ['v1', 'mei']);
  assert.deepEqual(changedFieldsOf(assistant, FIELDS), []);
  const other = { ...FIELDS, instructions: '', materials: [] };
  assert.deepEqual(changedFieldsOf(assistant, other), ['instructions', 'materials']);
  assert.deepEqual(await server(404).client.read('a1'), { kind: 'gone' });
  assert.deepEqual(await server(404).client.list(), { kind: 'failed' });
});

test('recognizes a name that is taken by its code, or on older servers by the message', async () => {
  const cases = [
    [201, { id: 'm1' }, 'ok'],
    [201, {}, 'failed'],
    [400, { code: 'skill_name_taken' }, 'name-taken'],
    [400, { error: '已有同名技能' }, 'name-taken'],
    [400, { code: 'other', error: '已有同名技能' }, 'invalid'],
    [500, undefined, 'failed'],
    [0, undefined, 'offline'],
  ] as const;
  for (const [status, body, expected] of cases) {
    const { publish } = server(status, body);
    const publishIn = (workspaceSlug: string) =>
      publish('price-list', new Uint8Array(3), '通用', { workspaceSlug });
    assert.equal((await publishIn('juniper')).kind, expected);
    assert.equal((await publishIn('harbour')).kind, 'signed-out');
  }
});
