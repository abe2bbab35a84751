import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { PageRequestRegistry } from '../common/page-channel.ts';
import { registerConnectorIpcHandlers } from './page-requests.ts';

/** Asks as a page does, for what a registry with these operations answers. */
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

test('a page learns why the system refuses, and not where our files are', async () => {
  const ask = start({ connect: async () => readFileSync('/nowhere/connector-credentials.json') });
  const refusal = { message: 'ENOENT: no such file or directory, open' };
  await assert.rejects(ask('connect', 'notes'), refusal);
  await assert.rejects(ask('connect', ''), { message: 'A connector id is required.' });
});

test('whoever asks for a fresh list gets what goes with it, also when the list cannot be had', async () => {
  const refreshed: string[] = [];
  const refreshFromUi = () => Promise.reject(new Error('offline'));
  const ask = start({ refreshFromUi }, { onManualRefresh: () => refreshed.push('assistants') });
  await assert.rejects(ask('refresh'), /offline/);
  assert.deepEqual(refreshed, ['assistants']);
});
