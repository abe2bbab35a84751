import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { DesktopWindow } from '../../platform/index.ts';
import { WindowStateManager } from './window-state.ts';

const workArea = { x: 0, y: 25, width: 1920, height: 1055 };

test('opens the window as the user left it, unless it would be too small or outside the screen', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-window-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const open = (stored: string) => {
    writeFileSync(join(folder, 'window-state.json'), stored);
    const manager = new WindowStateManager(folder, () => [workArea]);
    return manager.validateBounds(manager.getState());
  };
  const cases: readonly (readonly [stored: object, expected: object])[] = [
    [
      { width: 500, height: 700 },
      { width: 1380, height: 700 },
    ],
    [
      { width: 950, height: 639 },
      { width: 950, height: 900 },
    ],
    [
      { x: -40, y: 0 },
      { width: 1380, height: 900, x: -40, y: 0 },
    ],
    [
      { x: -60, y: 0 },
      { width: 1380, height: 900 },
    ],
    [
      { x: 1821, y: 100 },
      { width: 1380, height: 900 },
    ],
    [{ x: 10 }, { width: 1380, height: 900 }],
    [
      { width: 1e9, height: 1e9 },
      { width: 1920, height: 1055 },
    ],
  ];
  for (const [stored, expected] of cases) assert.deepEqual(open(JSON.stringify(stored)), expected);
  assert.deepEqual(open('{"width": 1'), { width: 1380, height: 900 });

  const manager = new WindowStateManager(folder, () => []);
  manager.flushSync();
  assert.equal(JSON.parse(readFileSync(join(folder, 'window-state.json'), 'utf8')).width, 1380);
});

test('saves where the user has moved the window, but not how the system has rounded its size', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-window-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'window-state.json');
  writeFileSync(path, '{ "x": 33, "y": 61, "width": 1201, "height": 801 }');
  const manager = new WindowStateManager(folder, () => [workArea]);
  let report = () => {};
  const window = {
    bounds: {},
    onBoundsChanged: (listener: () => void) => {
      report = listener;
    },
    page: { onZoomChanged() {}, onLoadFinished() {} },
    onClose() {},
  };
  manager.track(window as unknown as DesktopWindow);
  const saved = (x: number, y: number, width: number, height: number) => {
    window.bounds = { x, y, width, height };
    report();
    manager.flushSync();
    const state = JSON.parse(readFileSync(path, 'utf8'));
    return [state.x, state.y, state.width, state.height];
  };
  // Measured with a scale of 110 %.
  assert.deepEqual(saved(32, 60, 1205, 805), [33, 61, 1201, 801]);
  assert.deepEqual(saved(400, 60, 1205, 900), [400, 61, 1201, 900]);
});
