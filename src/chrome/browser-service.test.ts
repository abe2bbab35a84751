import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { until } from '../../tests/support/until.ts';
import { createSignal } from '../common/signal.ts';
import type { BrowserChoice } from '../page-automation/index.ts';
import type { ChromeConnection } from './connection.ts';
import { createTestConnection } from './test-connection.ts';
import { createTestService } from './test-service.ts';

test('offers the tools while the browser plugin runs and Chrome is chosen', async (t) => {
  let browser: BrowserChoice['browser'] = 'chrome';
  const chosen = createSignal<[]>(() => {});
  const log: string[] = [];
  const service = createTestService({
    bridge: {
      current: () => undefined,
      onConnection: () => () => {},
      status: () => ({ state: 'host-missing', extensionId: '', extensionDirectory: '' }),
    },
    choice: { get: async () => ({ browser }), onChange: chosen.subscribe },
    log: (line) => log.push(line),
  });
  const { url } = await service.start();
  t.after(service.stop);
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(new StreamableHTTPClientTransport(new URL(url)));
  t.after(() => client.close());
  const listed = (count: number) =>
    until(`${count} tools`, async () => (await client.listTools()).tools.length === count);

  await listed(0);
  service.lifecycle({ event: 'provider-started' });
  service.lifecycle({ event: 'provider-started' });
  await listed(14);
  const refused = await client.callTool({ name: 'tabs_context', arguments: {} });
  assert.match(JSON.stringify(refused), /did not say which Orvane AI session/);
  browser = 'builtin';
  chosen.emit();
  await listed(0);
  browser = 'chrome';
  chosen.emit();
  await listed(14);
  const { operations } = service;
  const caller = { sessionId: 's', automation: false };
  await operations.begin(caller, { tool: 'look' }, new AbortController().signal);
  assert.equal(operations.snapshot().sessions.length, 1);
  service.setPluginActive(false);
  assert.deepEqual(operations.snapshot().sessions, []);
  await listed(0);

  const [none, chrome] = ['tool surface: built-in browser', 'tool surface: chrome'];
  const surfaces = log.filter((line) => line.startsWith('tool surface'));
  assert.deepEqual(surfaces, [none, chrome, none, chrome, none]);
});

test('gives the agent’s tabs back at the sign-out, or as soon as Chrome runs again', async (t) => {
  let link: ChromeConnection | undefined;
  const connected = createSignal<[ChromeConnection]>(() => {});
  const service = createTestService({
    bridge: {
      current: () => link,
      onConnection: connected.subscribe,
      status: () => ({ state: 'connected', extensionId: '', extensionDirectory: '' }),
    },
  });
  await service.start();
  t.after(service.stop);
  const connect = () => {
    const connection = createTestConnection({});
    link = connection;
    connected.emit(connection);
    return () => connection.requests.filter((method) => method === 'session.release').length;
  };

  service.giveTabsBack();
  const releases = connect();
  await until('the tabs to be given back', () => releases() === 1);
  assert.equal(connect()(), 0);
  service.giveTabsBack();
  assert.equal(connect()(), 0);
});
