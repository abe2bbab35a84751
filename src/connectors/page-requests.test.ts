import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { PageRequestRegistry } from '../common/page-channel.ts';
import { registerConnectorIpcHandlers } from './page-requests.ts';

/** Registers requests for a registry with these operations. Returns a function to send one. */
function start(
  operations: object,
  options: Partial<Parameters<typeof registerConnectorIpcHandlers>[0]> = {},
) {
  const handlers = new Map<string, (values: readonly unknown[]) => Promise<unknown>>();
  const requests = {
    handle: ({ channel }, handler) =>
      void handlers.set(channel, async (values) => handler(values, Object(undefined))),
  } as PageRequestRegistry;
  const registry = Object({ ...operations, onChanged() {} });
  registerConnectorIpcHandlers({ requests, push() {}, registry, ...options });
  return async (operation: string, ...values: readonly unknown[]) =>
    handlers.get(`connectors:${operation}`)?.(values);
}

test('removes paths from errors that a page sees', async () => {
  const send = start({ connect: async () => readFileSync('/nowhere/connector-credentials.json') });
  const refusal = { message: 'ENOENT: no such file or directory, open' };
  await assert.rejects(send('connect', 'notes'), refusal);
  await assert.rejects(send('connect', ''), { message: 'A connector id is required.' });
});

test('refreshes other data with the list, even if the list cannot be loaded', async () => {
  const refreshed: string[] = [];
  const refreshFromUi = () => Promise.reject(new Error('offline'));
  const send = start({ refreshFromUi }, { onManualRefresh: () => refreshed.push('assistants') });
  await assert.rejects(send('refresh'), /offline/);
  assert.deepEqual(refreshed, ['assistants']);
});
