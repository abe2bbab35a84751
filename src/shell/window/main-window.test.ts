import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { Harness } from '../harness/harness.ts';
import type { Recovery } from '../recovery/recovery.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import { createMainWindow } from './main-window.ts';

const LOGIN = { name: 'login', query: {} } as const;
const AGENT = 'http://127.0.0.1:1';

/** Adds functions that ignore their arguments for all members that the test does not need. */
function withStubs<Value extends object>(value: Value): Value {
  return new Proxy(value, {
    get: (target, name) => Reflect.get(target, name) ?? (() => () => {}),
  });
}

/** Opens a main window on a running browser, and records its calls. */
function openMainWindow(t: TestContext) {
  const folder = folderWith(t, { 'page-bridge.js': '' });
  const done: string[] = [];
  const shown = { count: 0 };
  let close = () => {};

  function createWindow(): DesktopWindow {
    done.push('open');
    const page = withStubs({
      address: '',
      destroyed: false,
      evaluate: async () => undefined,
      async load(address: string) {
        page.address = address;
        done.push(address.startsWith(AGENT) ? 'agent' : String(/[\w-]+(?=\.html)/.exec(address)));
      },
    });
    const window = withStubs({
      page,
      destroyed: false,
      visible: false,
      minimized: false,
      show() {
        window.visible = true;
        shown.count += 1;
      },
      onClosed(listener: () => void) {
        const before = close;
        close = () => {
          before();
          listener();
        };
      },
    });
    close = () => {
      window.destroyed = true;
      window.visible = false;
    };
    return window as unknown as DesktopWindow;
  }

  const application = { path: () => folder, resourcesDirectory: folder };
  const core = createTestCoreServices(
    {
      application,
      createWindow,
      presentedSystem: 'darwin',
      workAreas: () => [],
      theme: { dark: false, onChanged: () => () => {}, setSource() {} },
      partition: () => ({ clearHttpCache: async () => {} }),
    },
    folder,
  );
  t.after(() => {
    for (const stop of core.quitSteps.synchronous) stop();
  });
  const harness = { url: undefined as string | undefined, snapshot: () => ({ url: harness.url }) };
  const recovery = withStubs({ gpuFallback: withStubs({}) });
  const window = createMainWindow(
    core,
    harness as unknown as Harness,
    recovery as unknown as Recovery,
  );
  return { core, harness, window, done, shown, close: () => close() };
}

test('keeps the sign-in page when the agent becomes ready behind it', async (t) => {
  const { core, harness, window, done } = openMainWindow(t);
  const { windowContent } = core;
  windowContent.put('sign-in', LOGIN);
  windowContent.put('launch', LOGIN);
  await window.resume();
  harness.url = AGENT;
  windowContent.clear('launch');
  assert.deepEqual(done, ['open', 'login']);

  windowContent.clear('sign-in');
  await t.waitFor(() => assert.deepEqual(done, ['open', 'login', 'agent']));
});

test('does not load the current page again, unless its load was interrupted', async (t) => {
  const { core, window, done } = openMainWindow(t);
  const wantPage = () => core.windowContent.put('launch', { ...LOGIN, isStatic: true });
  wantPage();
  const first = window.resume();
  wantPage();
  await first;
  await t.waitFor(() => assert.equal(window.current?.visible, true));
  wantPage();
  assert.deepEqual(done, ['open', 'login', 'login']);
});

test('shows a closed window again for a new page, but not when a page is removed', async (t) => {
  const { core, harness, window, done, close } = openMainWindow(t);
  const { windowContent } = core;
  windowContent.put('launch', LOGIN);
  await window.resume();
  close();
  harness.url = AGENT;
  windowContent.clear('launch');
  assert.equal(window.current, undefined);

  windowContent.put('startup failure', LOGIN);
  await t.waitFor(() => assert.equal(window.current?.visible, true));
  assert.deepEqual(done, ['open', 'login', 'open', 'login']);

  // The user asks for the agent and gets it instead of the failure page.
  await window.openHarness();
  assert.equal(done.at(-1), 'agent');
});

test('brings a window that other programs cover to the front, whatever it shows', async (t) => {
  const { core, harness, window, done, shown } = openMainWindow(t);
  core.windowContent.put('sign-in', LOGIN);
  await window.resume();
  const before = shown.count;
  await window.restoreMainWindow();
  assert.equal(shown.count, before + 1);
  assert.deepEqual(done, ['open', 'login']);

  core.windowContent.clear('sign-in');
  harness.url = AGENT;
  await window.restoreMainWindow();
  assert.equal(done.at(-1), 'agent');
});
