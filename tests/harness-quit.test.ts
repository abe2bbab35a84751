import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('leaves no process behind, whenever the app ends', async (t) => {
  const { user, launch, harnessPlays, start, quit, ended, kill, processes } =
    await startSignedInApp(t);
  await quit();

  harnessPlays('late-launch-line=60000 ignore-sigterm');
  const earlier = launch().processId;
  start();
  await until('a harness that starts', () => launch().processId !== earlier);
  await Promise.all([quit('SIGINT'), quit('SIGTERM')]);
  assert.equal(await ended(), 0);

  harnessPlays('entry-failure');
  start();
  await user.sees('没能启动');
  await user.clicks('退出');
  assert.equal(await ended(), 0);
  await quit();

  // A killed app cannot end anything itself.
  harnessPlays('ignore-sigterm');
  start();
  await user.sees(SIGNED_IN_TEXT);
  kill();
  await until('everything to follow the app', () => processes().length === 0);
});
