import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { PageRequestRegistry } from '../common/page-channel.ts';
import { registerConnectorIpcHandlers } from './page-requests.ts';

test('a page learns why the system refuses, and not where our files are', async () => {
  const handlers = new Map<string, (values: readonly unknown[]) => Promise<unknown>>();
  const requests = {
    handle: ({ channel }, handler) =>
      void handlers.set(channel, async (values) => handler(values, Object(undefined))),
  } as PageRequestRegistry;
  const connect = async () => readFileSync('/nowhere/connector-credentials.json');
  const registry = Object({ connect, onChanged() {} });
  registerConnectorIpcHandlers({ requests, push() {}, registry });
  const ask = (id: unknown) => handlers.get('connectors:connect')?.([id]) ?? Promise.resolve();
  await assert.rejects(ask('notes'), { message: 'ENOENT: no such file or directory, open' });
  await assert.rejects(ask(''), { message: 'A connector id is required.' });
});
