import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readLaunches } from '../peers/harness/control.ts';
import { prepareApp } from './support/app.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

/** Access tokens of the stand-in server consist of the user, the purpose and a random part. */
const TOKEN = /\bmei\.[\w.-]+\.[\da-f-]{36}/;

test('polls slowly until the user has signed in, and shows the tokens to no page and no file', async (t) => {
  const app = await prepareApp(t, { STANDIN_SCENARIO: 'record' });
  const { user, authServer, gateway } = app;
  authServer.play('pending', 2);
  app.start();
  await until('the agent behind the sign-in page', () => app.log().includes('Harness is ready'));
  await user.clicks('登录');
  await app.approveSignIn('mei');
  await user.sees(SIGNED_IN_TEXT);

  const polls = authServer.requests.filter(({ path }) => path.includes('/flows/'));
  const pauses = polls.slice(1).map(({ at }, index) => at - (polls[index]?.at ?? 0));
  assert.ok(pauses.length >= 2 && pauses.every((pause) => pause > 900), String(pauses));

  // At first, the agent had no models.
  const models = readLaunches(join(app.directory, 'harness')).map(
    ({ environment }) => environment.RAVK_GATEWAY_BROKER_MODELS,
  );
  assert.deepEqual([models.length, models[0]], [2, undefined]);
  assert.match(models[1] ?? '', /"orvane-deep"/);

  assert.match(gateway.requests.at(-1)?.headers.authorization ?? '', TOKEN);
  const page = await user.evaluate(
    'document.documentElement.outerHTML + JSON.stringify(localStorage)',
  );
  assert.doesNotMatch(String(page), TOKEN);
  // These files include the environment of the agent, which the stand-in records.
  const files = readdirSync(app.directory, { recursive: true, withFileTypes: true })
    // Temporary files are about to get their final name.
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.tmp'))
    .map(({ parentPath, name }) => join(parentPath, name));
  assert.deepEqual(
    files.filter((file) => TOKEN.test(readFileSync(file, 'latin1'))),
    [],
  );
});

test('counts only the last of several sign-ins', async (t) => {
  const app = await prepareApp(t);
  const { user, authServer } = app;
  const opened = (count: number) =>
    until('the system browser', () => app.desktop.calls[count - 1]?.values[0]);
  const decide = (page: string, personId: string, decision: string) =>
    fetch(page, { method: 'POST', body: new URLSearchParams({ person: personId, decision }) });
  app.start();
  await user.sees('登录');
  await user.evaluate('Promise.all([ravkLogin.start(), ravkLogin.start()])');
  const abandoned = await opened(1);
  await user.clicks('取消');
  await user.clicks('登录');
  const refused = await opened(2);
  assert.equal(authServer.requests.filter(({ path }) => path.endsWith('/flows')).length, 2);

  await decide(abandoned, 'jonas', 'approve');
  await decide(refused, 'mei', 'deny');
  await user.sees('登录未完成，请重试');
  await user.clicks('重新登录');
  await decide(await opened(3), 'mei', 'approve');
  await user.sees('Mei Lin');

  // The agent's page cannot use these requests.
  const calls = 'Promise.all([ravkLogin.start(), ravkLogin.cancel(), ravkLogin.copyLink()])';
  assert.deepEqual(await user.evaluate(calls), Array(3).fill({ ok: false }));
});
