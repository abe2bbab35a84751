import assert from 'node:assert/strict';
import { test } from 'node:test';
import { prepareApp, type TestedApp } from './support/app.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('closing the only window ends the app', async (t) => {
  const app = await prepareApp(t);
  app.start();
  await app.person.sees('登录');
  await app.person.closesWindow();
  assert.equal(await app.ended(), 0);
});

test('on Windows the app goes on behind a closed window, and shows it at the next start or sign-in', async (t) => {
  const app = await prepareApp(t, { ORVANE_PRESENTED_SYSTEM: 'win32' });
  app.start();
  await app.person.sees('登录');
  await closeAndStartAgain(app, '登录');
  await app.person.clicks('登录');
  await app.person.sees('正在浏览器中登录');
  await app.person.closesWindow();
  await app.person.seesNothing();
  await app.approveSignIn('mei');
  await app.person.sees(AT_WORK);
  await closeAndStartAgain(app, AT_WORK);
});

test('on macOS the app goes on without a window, and opens one at the next start', async (t) => {
  const app = await startWork(t, { ORVANE_PRESENTED_SYSTEM: 'darwin' });
  await closeAndStartAgain(app, AT_WORK);
  process.kill(app.launch().processId, 'SIGKILL');
  await app.person.sees('没能启动');
  await closeAndStartAgain(app, '没能启动');
});

async function closeAndStartAgain({ person, startAgain }: TestedApp, page: string): Promise<void> {
  await person.closesWindow();
  await person.seesNothing();
  await startAgain();
  await person.sees(page);
}
