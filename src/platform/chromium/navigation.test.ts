import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createNavigation } from './navigation.ts';
import type { View } from './view.ts';

test('finishes a load within the page, even if the event arrives before the response', async () => {
  const listeners = new Map<string, (event: object) => void>();
  const address = 'http://shop.test/#part';
  const session = {
    on: (name: string, listener: (event: object) => void) => listeners.set(name, listener),
    async send(method: string) {
      if (method !== 'Page.navigate') return {};
      listeners.get('Page.navigatedWithinDocument')?.({ frameId: 'f', url: address });
      return { frameId: 'f' };
    },
  };
  const view = { session, frameId: 'f' } as unknown as View;
  const navigation = createNavigation({
    withView: (work) => work(view),
    addressOf: ({ url }) => url,
    prepare: async (_view, requested) => requested,
    expect() {},
    onListenerError: assert.ifError,
  });
  navigation.follow(view);
  await navigation.load(address);
  assert.equal(navigation.loading(), false);
});
