import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { until } from './support/until.ts';

test('restores the position and state of the window, unless it would be off the screen', async (t) => {
  const { user, directory, start, quit } = await prepareApp(t);
  const file = join(directory, 'window-state.json');
  /** The page learns the window's position late, and the app only after the window has stopped moving. */
  const untilBounds = (bounds: RegExp) =>
    user.evaluate(`new Promise((resolve) => {
      const look = () => ${bounds}.test([screenX, screenY, outerWidth, outerHeight])
        ? setTimeout(resolve, 250) : setTimeout(look, 20);
      look();
    })`);
  const isKept = (text: string) =>
    until(`${text} in the file`, () => readFileSync(file, 'utf8').includes(text));

  writeFileSync(file, '{ "width": 500, "height": 700, "x": -60, "y": 100, "zoomLevel": 3 }');
  start();
  await user.sees('登录');
  await untilBounds(/^\d+,\d+,1380,700$/);
  assert.ok(Number(await user.evaluate('devicePixelRatio')) > 1.7);

  await user.arrangesWindow({ left: 120, top: 80, width: 1100, height: 750 });
  await isKept('"width": 1100');
  await user.arrangesWindow({ windowState: 'maximized' });
  await isKept('"isMaximized": true');
  await quit();
  start();
  await user.sees('登录');
  await untilBounds(/^0,0,1920,1080$/);
  await user.arrangesWindow({ windowState: 'normal' });
  await untilBounds(/^120,80,1100,750$/);
});
