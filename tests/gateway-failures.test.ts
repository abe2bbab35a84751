import { test } from 'node:test';
import { startWork } from './support/work.ts';

test('a person reads in their own language why the model did not answer, and can ask again', async (t) => {
  const { person, gateway } = await startWork(t);
  gateway.play('rate_limit_exceeded', 1);
  await person.clicks('问点什么，或交代一件事');
  await person.types('12 × 7');
  await person.clicks('发送');
  await person.sees('请求太频繁');
  // Nothing to read: the token is renewed.
  gateway.play('invalid_token', 1);
  await person.clicks('再问一次');
  await person.sees('12 × 7 is 84.');

  await person.clicks('设置');
  await person.clicks('English');
  await person.clicks('New conversation');
  gateway.play('half', 1);
  await person.clicks('Ask a question, or hand over a task');
  await person.types('Tell me a story');
  await person.clicks('Send');
  await person.sees('The answer did not arrive whole.');
  gateway.play('upstream_unavailable', 1);
  await person.clicks('Ask again');
  await person.sees('The model service behind AI Gateway did not respond properly');

  await person.clicks('Sign out');
  await person.sees('Conversations and settings on this computer are kept.');
  await person.clicks('Sign out');
  await person.sees('Connect your account to start using your AI');
});
