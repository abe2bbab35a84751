import assert from 'node:assert/strict';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { AT_WORK } from './support/work.ts';

const EXPIRED = '登录状态已失效，需要重新登录';

test('a person whose session was revoked learns so at work and at the start, and no agent stays', async (t) => {
  const app = await prepareApp(t);
  const { person, authServer } = app;
  const agents = () => app.processes().filter(({ commandLine }) => commandLine.includes('ravk.js'));
  async function signIn() {
    authServer.play('invalid-grant', 0);
    authServer.play('token-59-seconds');
    await person.clicks('登录');
    await app.approveSignIn('mei');
    await person.sees(AT_WORK);
    authServer.play('token-59-seconds', 0);
  }

  app.start();
  await signIn();
  assert.equal(agents().length, 1);
  authServer.play('invalid-grant');
  await person.clicks('问点什么，或交代一件事');
  await person.types('你好');
  await person.clicks('发送');
  await person.sees(EXPIRED);
  assert.deepEqual(agents(), []);

  // Refused only at the second request, when the start goes on already.
  await signIn();
  await app.quit();
  const before = app.log().length;
  authServer.play('token-unavailable', 1);
  authServer.play('invalid-grant');
  app.start();
  await person.sees(EXPIRED);
  assert.doesNotMatch(app.log().slice(before), /Harness process started/);
});
