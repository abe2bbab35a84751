import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserWindow } from './browser-window.ts';
import type { ProtocolSession } from './protocol.ts';
import { createWindowGeometry } from './window-geometry.ts';

test('restores a window after two quick clicks on the button to maximize it', async (t) => {
  const states: unknown[] = [];
  const send = async (_method: string, { bounds }: { bounds: { windowState?: string } }) => {
    if (bounds.windowState) states.push(bounds.windowState);
  };
  const window = { windowId: 1, call: async () => {}, outerPage: { send: async () => {} } };
  const geometry = createWindowGeometry({
    opening: Promise.resolve(window as unknown as BrowserWindow),
    browser: { send } as unknown as ProtocolSession,
    options: {
      width: 1000,
      height: 700,
      position: undefined,
      minimumWidth: 600,
      minimumHeight: 400,
      backgroundColor: '#ffffff',
      bridge: { script: '', arguments: [], initialData: () => undefined },
    },
    onListenerError: (error) => assert.fail(String(error)),
  });
  const size = { width: 1000, height: 700 };
  const report = () =>
    geometry.update({
      type: 'window',
      state: 'normal',
      bounds: { x: 0, y: 0, ...size },
      contentSize: size,
    });
  geometry.show();
  geometry.toggleMaximized();
  geometry.toggleMaximized();
  await t.waitFor(() => assert.deepEqual(states, ['maximized', 'normal']));
  await new Promise(setImmediate);
  report();
  await new Promise(setImmediate);
  assert.deepEqual(states, ['maximized', 'normal']);
});
