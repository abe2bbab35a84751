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
import { until } from './support/until.ts';
import { AT_WORK } from './support/work.ts';

/** Enough for the copy to take a while. */
const SESSIONS = 4000;

test('the agent starts in an older home only once that is copied aside whole', async (t) => {
  const app = await prepareApp(t, { STANDIN_SCENARIO: 'record' });
  const home = join(app.directory, 'harness');
  const backup = join(app.directory, 'harness.pre-0.2.2');
  const partial = `${backup}.partial`;
  const write = (path: string, text = '{}') => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  };
  write('settings.yaml');
  write('storages/schedule.json', 'damaged');
  write('cache/left');
  write('profiles/web/node_modules/left');
  for (let number = 0; number < SESSIONS; number += 1) write(`older/${number}`);
  symlinkSync('/nowhere', join(home, 'link'));

  // Somebody's folder stands where the backup belongs.
  mkdirSync(backup);
  app.start();
  await app.person.sees(`已存在一个无法确认完整的备份目录（${backup}）`);
  assert.deepEqual([readdirSync(backup), readLaunches(home)], [[], []]);
  rmdirSync(backup);

  await app.person.clicks('重试');
  await until('the copy to begin', () => existsSync(join(partial, 'older')));
  app.kill();
  await app.ended();
  assert.deepEqual([existsSync(backup), existsSync(partial)], [false, true]);

  app.start();
  await until('the agent', () => readLaunches(home).length === 1);
  assert.match(app.log(), /discarding an unfinished attempt/);
  assert.equal(existsSync(partial), false);
  assert.deepEqual(readdirSync(backup).sort(), [
    '.desktop-backup-manifest.json',
    'link',
    'older',
    'profiles',
    'settings.yaml',
    'storages',
  ]);
  assert.deepEqual(readdirSync(join(backup, 'profiles/web')), []);
  assert.equal(readlinkSync(join(backup, 'link')), '/nowhere');
  assert.equal(readdirSync(join(backup, 'older')).length, SESSIONS);
  await app.quit();

  const copies = () => app.log().match(/pre-upgrade backup: copying/g)?.length;
  assert.equal(copies(), 2);
  app.start();
  await until('the agent again', () => readLaunches(home).length === 2);
  assert.equal(copies(), 2);

  // Its page can tell that the automations wait for the next start, and show the log that says why.
  await app.person.clicks('登录');
  await app.approveSignIn('mei');
  await app.person.sees(AT_WORK);
  const notice = () => app.person.evaluate('ravkDesktop.automationMigration.notice()');
  assert.deepEqual(await notice(), { retryPending: true });
  await app.person.evaluate('ravkDesktop.automationMigration.showLog()');
  const log = join(app.directory, 'logs', 'harness.log');
  assert.deepEqual(app.desktop.calls.at(-1), { operation: 'reveal-path', values: [log] });
  rmSync(join(home, 'storages', 'schedule.json'));
  await app.person.evaluate('void ravkDesktop.restartHarness()');
  await until('a new agent', () => readLaunches(home).length === 3);
  await app.person.sees(AT_WORK);
  assert.deepEqual(await notice(), { retryPending: false });
});
