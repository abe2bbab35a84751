import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserWindow } from './browser-window.ts';
import type { ProtocolSession } from './protocol.ts';
import { createWindowGeometry } from './window-geometry.ts';

const SIZE = { width: 1000, height: 700 };

function createGeometry() {
  const states: unknown[] = [];
  const send = async (_method: string, { bounds }: { bounds: { windowState?: string } }) => {
    if (bounds.windowState) states.push(bounds.windowState);
  };
  const window = { windowId: 1, call: async () => {}, outerPage: { send: async () => {} } };
  const geometry = createWindowGeometry({
    opening: Promise.resolve(window as unknown as BrowserWindow),
    browser: { send } as unknown as ProtocolSession,
    options: {
      ...SIZE,
      position: undefined,
      minimumWidth: 600,
      minimumHeight: 400,
      backgroundColor: '#ffffff',
      bridge: { script: '', arguments: [], initialData: () => undefined },
    },
    onListenerError: (error) => assert.fail(String(error)),
  });
  const report = (state: 'normal' | 'minimized') =>
    geometry.update({
      type: 'window',
      state,
      bounds: { x: 0, y: 0, ...SIZE },
      contentSize: SIZE,
    });
  return { geometry, states, report };
}

test('restores a window after two quick clicks on the button to maximize it', async (t) => {
  const { geometry, states, report } = createGeometry();
  geometry.show();
  geometry.toggleMaximized();
  geometry.toggleMaximized();
  await t.waitFor(() => assert.deepEqual(states, ['maximized', 'normal']));
  await new Promise(setImmediate);
  report('normal');
  await new Promise(setImmediate);
  assert.deepEqual(states, ['maximized', 'normal']);
});

test('shows a closed window again, also if an earlier report arrives late', async () => {
  const { geometry, states, report } = createGeometry();
  geometry.show();
  geometry.hide();
  await new Promise(setImmediate);
  report('minimized');
  geometry.show();
  geometry.hide();
  await new Promise(setImmediate);
  report('normal');
  geometry.show();
  await new Promise(setImmediate);
  assert.equal(states.at(-1), 'normal');
});
