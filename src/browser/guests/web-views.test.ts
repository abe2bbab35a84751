import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageRequestRegistry, RequestSender } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import type { Guest } from '../../platform/index.ts';
import { type WebViewState, webViewRequests } from './page-api.ts';
import { registerWebViewRequests } from './web-views.ts';

test('pushes only the first and the last of many title changes', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const changed = createSignal<[]>(assert.ifError);
  const guest = { title: '', onChanged: changed.subscribe, onCrashed: () => () => {} };
  type Handler = Parameters<PageRequestRegistry['handle']>[1];
  const handlers = new Map<string, Handler>();
  registerWebViewRequests(
    { handle: ({ channel }, handler) => void handlers.set(channel, handler) },
    { attach: async () => guest as Partial<Guest> as Guest, guestIn: () => undefined },
  );
  const pushedTitles: string[] = [];
  const page: RequestSender = {
    address: 'http://127.0.0.1/',
    push: (_push, ...[, state]: readonly unknown[]) =>
      void pushedTitles.push((state as WebViewState).title),
    createFileUrl: () => '',
    onGone: () => () => {},
  };
  await handlers.get(webViewRequests.attach.channel)?.(['about:blank#lease', 'partition'], page);
  for (const title of ['first', ...Array(1000).fill('next'), 'last']) {
    guest.title = title;
    changed.emit();
  }
  t.mock.timers.tick(1000);
  assert.deepEqual(pushedTitles, ['first', 'last']);
});
