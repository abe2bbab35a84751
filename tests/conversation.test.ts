import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHarnessControl } from '../peers/harness/control.ts';
import { until } from './support/until.ts';
import { startWork } from './support/work.ts';

test('the answers of the agent come word by word', async (t) => {
  const { person, gateway, launch } = await startWork(t);
  await person.clicks('问点什么，或交代一件事');
  await person.types('你好');
  await person.clicks('发送');
  await person.sees('你好，Mei！');

  gateway.play('slow');
  const { chunks } = await createHarnessControl(launch()).call({
    server: 'GATEWAY_BROKER',
    method: 'POST',
    path: '/v1/messages',
    body: { stream: true, messages: [{ role: 'user', content: 'Tell me a story.' }] },
    hangUpAfter: 5,
  });
  assert.ok((chunks.at(-1)?.at ?? 0) - (chunks[0]?.at ?? 0) > 500);
  const request = gateway.requests.at(-1);
  await until('the gateway to be rid of the caller', () => request?.leftAt);
});
