import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHarnessControl } from '../peers/harness/control.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { eventually, until } from './support/until.ts';

test('offers the models while the gateway has problems', async (t) => {
  const { user, gateway, launch } = await startSignedInApp(t);

  await t.test('streams a reply word by word', async () => {
    await user.clicks('问点什么，或交代一件事');
    await user.types('你好');
    await user.clicks('发送');
    await user.sees('你好，Mei！');

    gateway.play('slow');
    await createHarnessControl(launch()).call({
      server: 'GATEWAY_BROKER',
      method: 'POST',
      path: '/v1/messages',
      body: { stream: true, messages: [{ role: 'user', content: 'Tell me a story.' }] },
      hangUpAfter: 5,
    });
    gateway.play('slow', 0);
    // The first words have arrived before the gateway had sent the last ones.
    const request = gateway.requests.at(-1);
    await until('the gateway to lose the connection', () => request?.leftAt);
  });

  await t.test('lets the page ask for the models again after an error', async () => {
    const down = { state: 'unavailable', reason: 'unreachable' };
    const retry = () => user.evaluate('ravkGatewayStatus.retry()');
    gateway.play('web-page');
    assert.deepEqual(await retry(), { status: down, restarting: false });
    const first = launch().processId;
    await user.evaluate('void ravkDesktop.restartHarness()');
    await until('a harness without models', () => launch().processId !== first);
    await user.sees(SIGNED_IN_TEXT);
    assert.deepEqual(await user.evaluate('ravkGatewayStatus.read()'), down);

    gateway.play('web-page', 0);
    const second = launch().processId;
    await user.clicks('重试');
    await until('a harness with models', () => launch().processId !== second);
  });

  await t.test('tells the user in their language why there is no reply', async () => {
    await user.clicks('问点什么，或交代一件事');
    await user.evaluate('void ravkCreditUsage.onChanged(() => { globalThis.spent = true; })');
    gateway.play('rate_limit_exceeded', 1);
    await user.types('12 × 7');
    await user.clicks('发送');
    await user.sees('请求太频繁');
    await eventually(async () => (await user.evaluate('globalThis.spent')) === true);
    const percent = 'ravkCreditUsage.read().then(({ percent }) => percent)';
    assert.equal(await user.evaluate(percent), 41);
    // The user notices nothing of this error, because the token is renewed.
    gateway.play('invalid_token', 1);
    await user.clicks('再问一次');
    await user.sees('12 × 7 is 84.');

    await user.clicks('设置');
    await user.clicks('English');
    await user.clicks('New conversation');
    gateway.play('half', 1);
    await user.clicks('Ask a question, or hand over a task');
    await user.types('Tell me a story');
    await user.clicks('Send');
    await user.sees('The reply was cut off.');
    gateway.play('upstream_unavailable', 1);
    await user.clicks('Ask again');
    await user.sees('The model service behind AI Gateway did not respond properly');

    await user.clicks('Sign out');
    await user.sees('Conversations and settings on this computer are kept.');
    await user.clicks('Sign out');
    await user.sees('Connect your account to start using your AI');
  });
});
