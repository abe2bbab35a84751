import assert from 'node:assert/strict';
import { test } from 'node:test';
import { windowsMenuViewBounds } from './windows-menu.ts';

test('places the menu next to the caption buttons, and always inside the window', () => {
  const cases: readonly (readonly [
    content: readonly [width: number, height: number],
    open: boolean,
    fullScreen: boolean,
    bounds: readonly [x: number, width: number, height: number],
  ])[] = [
    [[1000, 700], false, false, [816, 44, 36]],
    [[1000, 700], true, false, [556, 304, 700]],
    [[1000.9, 1200], true, false, [556, 304, 760]],
    [[1000, 700], false, true, [956, 44, 36]],
    [[150, 20], false, false, [0, 10, 20]],
    [[100, 700], false, false, [0, 0, 36]],
  ];
  for (const [[contentWidth, contentHeight], open, fullScreen, [x, width, height]] of cases) {
    const content = { width: contentWidth, height: contentHeight };
    assert.deepEqual(windowsMenuViewBounds(content, open, fullScreen), { x, y: 0, width, height });
  }
});
