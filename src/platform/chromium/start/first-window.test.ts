import assert from 'node:assert/strict';
import { test } from 'node:test';
import { folderWith } from '../../../../tests/support/folder.ts';
import { readJsonObject } from '../../../common/atomic-files.ts';
import { prepareFirstWindow } from './first-window.ts';

test("resets only the position and zoom in the browser's settings", (t) => {
  const kept = { partition: { kept: 1 }, browser: { kept: 2 }, kept: 3 };
  const path = 'Default/Preferences';
  const zoomed = {
    ...kept.partition,
    per_host_zoom_levels: { x: { 'a.test': { zoom_level: -7 } } },
  };
  const folder = folderWith(t, { [path]: JSON.stringify({ ...kept, partition: zoomed }) });
  prepareFirstWindow(folder);
  const now = Object(readJsonObject(`${folder}/${path}`));
  assert.deepEqual(now.partition, { kept: 1, per_host_zoom_levels: {} });
  const [placement] = Object.values(now.browser.app_window_placement);
  assert.ok(Object(placement).left > 100_000);
  assert.deepEqual([now.browser.kept, now.kept], [2, 3]);
});
