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

/** Takes every listener that this test never calls. */
function deaf<Value extends object>(value: Value): Value {
  return new Proxy(value, {
    get: (target, name) => Reflect.get(target, name) ?? (() => () => {}),
  });
}

/** A main window on a browser that runs, and what it was told to do. */
function openMainWindow(t: TestContext) {
  const folder = folderWith(t, { 'page-bridge.js': '' });
  const done: string[] = [];
  let close = () => {};

  function createWindow(): DesktopWindow {
    done.push('open');
    const page = deaf({
      address: '',
      destroyed: false,
      evaluate: async () => undefined,
      async load(address: string) {
        page.address = address;
        done.push(address.startsWith(AGENT) ? 'agent' : String(/[\w-]+(?=\.html)/.exec(address)));
      },
    });
    const window = deaf({
      page,
      destroyed: false,
      visible: false,
      minimized: false,
      show() {
        window.visible = true;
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
  const recovery = deaf({ gpuFallback: deaf({}) });
  const window = createMainWindow(
    core,
    harness as unknown as Harness,
    recovery as unknown as Recovery,
  );
  return { core, harness, window, done, close: () => close() };
}

test('an agent that gets ready behind the sign-in page leaves that page alone', async (t) => {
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

test('a page that is wanted again is left alone, unless that has stopped it halfway', async (t) => {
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

test('a window that the person has closed comes back for what is new, not for what is over', async (t) => {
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

  // Who asks for the agent gets it in place of the page that told of its failure.
  await window.openHarness();
  assert.equal(done.at(-1), 'agent');
});
