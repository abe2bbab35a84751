import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl, readLaunches } from '../peers/harness/control.ts';
import { until } from './support/until.ts';
import { startWork } from './support/work.ts';

test('after the sign-in the agent starts with models, and its answers come word by word', async (t) => {
  const { person, gateway, directory } = await startWork(t);
  await person.clicks('问点什么，或交代一件事');
  await person.types('你好');
  await person.clicks('发送');
  await person.sees('你好，Mei！');

  const launches = readLaunches(join(directory, 'harness'));
  const models = launches.map(({ environment }) => environment.RAVK_GATEWAY_BROKER_MODELS);
  assert.deepEqual([models.length, models[0]], [2, undefined]);
  assert.match(models[1] ?? '', /"orvane-deep"/);

  gateway.play('slow');
  assert.ok(launches[1]);
  const { chunks } = await createHarnessControl(launches[1]).call({
    server: 'GATEWAY_BROKER',
    method: 'POST',
    path: '/v1/messages',
    body: { stream: true, messages: [{ role: 'user', content: 'Tell me a story.' }] },
    hangUpAfter: 5,
  });
  assert.equal(chunks.length, 5);
  const request = gateway.requests.at(-1);
  const left = await until('the gateway to be rid of the caller', () => request?.leftAt);
  assert.ok(left - (chunks.at(-1)?.at ?? 0) < 1000);
});
