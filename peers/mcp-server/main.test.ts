import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { issueAccessToken } from '../common/access-token.ts';
import { findTestUser, type TestUser } from '../common/test-users.ts';
import { startMcpServer } from './main.ts';

test('lets the official client use the tools for which it has access', async (t) => {
  const server = await startMcpServer({ kind: 'external', authOrigin: 'http://127.0.0.1:3000' });
  t.after(server.stop);
  const connect = async (service: string, token = '') => {
    const client = new Client({ name: 'test', version: '1' });
    const url = new URL(`${server.origin}/${service}/mcp`);
    const headers = { authorization: `Bearer ${token}` };
    await client.connect(new StreamableHTTPClientTransport(url, { requestInit: { headers } }));
    t.after(() => client.close());
    return client;
  };

  const clock = await connect('clock');
  assert.deepEqual(
    (await clock.listTools()).tools.map(({ name }) => name),
    ['now'],
  );
  const mei = findTestUser('mei') as TestUser;
  await assert.rejects(connect('notes', issueAccessToken(mei, 60)));
  const notes = await connect('notes', issueAccessToken(mei, 60, `${server.origin}/notes/mcp`));
  server.play('events', 1);
  assert.deepEqual(await notes.callTool({ name: 'search', arguments: { word: '周一' } }), {
    content: [{ type: 'text', text: '周一：给港口工作室回电话' }],
  });
});
