import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createNavigation, type Navigation } from './navigation.ts';
import type { View } from './view.ts';

const ADDRESS = 'http://shop.test/#part';

/** Returns the navigation of a view whose page reports the events while a load is requested. */
function createTestNavigation(events: {
  readonly beforeRequest?: string;
  readonly beforeResponse?: string;
}): { readonly navigation: Navigation; readonly report: (event: string | undefined) => void } {
  const listeners = new Map<string, (event: object) => void>();
  const report = (event = '') => listeners.get(event)?.({ frameId: 'f', url: ADDRESS });
  const session = {
    on: (name: string, listener: (event: object) => void) => listeners.set(name, listener),
    async send(method: string) {
      if (method === 'Page.navigate') report(events.beforeResponse);
      return { frameId: 'f' };
    },
  };
  const view = { session, frameId: 'f' } as unknown as View;
  const navigation = createNavigation({
    withView: (work) => work(view),
    addressOf: ({ url }) => url,
    async prepare(_view, address) {
      report(events.beforeRequest);
      return address;
    },
    expect() {},
    onListenerError: assert.ifError,
  });
  navigation.follow(view);
  return { navigation, report };
}

for (const event of ['Page.navigatedWithinDocument', 'Page.frameStoppedLoading']) {
  test(`ends a load within the page with ${event}, also before the response`, async () => {
    const early = createTestNavigation({ beforeResponse: event });
    await early.navigation.load(ADDRESS);
    assert.equal(early.navigation.loading(), false);

    // This event is about something that the page did itself.
    const late = createTestNavigation({ beforeRequest: event });
    const loaded = late.navigation.load(ADDRESS);
    await nextTurn();
    assert.equal(late.navigation.loading(), true);
    late.report(event);
    await loaded;
  });
}

test('leaves a page whose load was interrupted only when it has started', async () => {
  const steps: string[] = [];
  const session = {
    on() {},
    tell() {},
    async send(method: string, { url = '' } = {}) {
      if (method !== 'Page.navigate') return {};
      steps.push(`request ${url}`);
      await nextTurn();
      steps.push(`response ${url}`);
      return { frameId: 'f', loaderId: url };
    },
  };
  const navigation = createNavigation({
    withView: (work) => work({ session, frameId: 'f' } as unknown as View),
    addressOf: ({ url }) => url,
    prepare: async (_view, address) => address,
    async untilStarted(_view, arrived) {
      await arrived;
      steps.push('started');
    },
    expect() {},
    onListenerError: assert.ifError,
  });
  const first = assert.rejects(navigation.load('a'), { code: 'ERR_ABORTED' });
  await Promise.resolve();
  navigation.stop();
  void navigation.load('b');
  await first;
  while (steps.length < 5) await nextTurn();
  assert.deepEqual(steps, ['request a', 'response a', 'started', 'request b', 'response b']);
});
