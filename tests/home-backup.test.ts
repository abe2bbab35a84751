import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { readLaunches } from '../peers/harness/control.ts';
import { prepareApp } from './support/app.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';
import { signedInData } from './support/signed-in-data.ts';
import { until } from './support/until.ts';

test('starts the agent in an older home only after a complete backup', async (t) => {
  const app = await prepareApp(t, { STANDIN_SCENARIO: 'record' }, await signedInData());
  const { user } = app;
  const home = join(app.directory, 'harness');
  const backup = join(app.directory, 'harness.pre-0.2.2');
  const write = (path: string, text = '') => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  };
  rmSync(join(home, '.desktop-pre-upgrade-backup.json'));
  write(join(home, 'storages/schedule.json'), 'damaged');
  write(join(home, 'cache/left'));
  write(join(home, 'profiles/web/node_modules/left'));
  symlinkSync('/nowhere', join(home, 'link'));

  // A killed app has left an unfinished backup, and a folder of the user blocks the path.
  write(join(`${backup}.partial`, 'half'));
  mkdirSync(backup);
  app.start();
  await user.sees(`已存在一个无法确认完整的备份目录（${backup}）`);
  assert.deepEqual([readdirSync(backup), readLaunches(home)], [[], []]);
  rmdirSync(backup);
  await user.clicks('重试');
  await user.sees(SIGNED_IN_TEXT);
  assert.equal(existsSync(`${backup}.partial`), false);
  assert.equal(readlinkSync(join(backup, 'link')), '/nowhere');
  for (const left of ['half', 'cache', 'profiles/web/node_modules']) {
    assert.equal(existsSync(join(backup, left)), false, left);
  }

  // The page can tell that automations wait for the next start, and show the log with the reason.
  const notice = () => user.evaluate('ravkDesktop.automationMigration.notice()');
  assert.deepEqual(await notice(), { retryPending: true });
  await user.evaluate('ravkDesktop.automationMigration.showLog()');
  const log = join(app.directory, 'logs', 'harness.log');
  assert.deepEqual(app.desktop.calls.at(-1), { operation: 'reveal-path', values: [log] });

  rmSync(join(home, 'storages', 'schedule.json'));
  await user.evaluate('void ravkDesktop.restartHarness()');
  await until('the next agent', () => readLaunches(home).length === 2);
  await user.sees(SIGNED_IN_TEXT);
  assert.deepEqual(await notice(), { retryPending: false });
  assert.equal(app.log().match(/pre-upgrade backup: copying/g)?.length, 1);
});
