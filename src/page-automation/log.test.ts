import assert from 'node:assert/strict';
import { test } from 'node:test';
import { errorClassOf } from '../common/errors.ts';
import { AgentBrowserError } from './agent-browser-error.ts';
import { createAgentBrowserLog } from './log.ts';

test('logs hosts and error classes, but no text from pages or users', () => {
  const lines: string[] = [];
  const log = createAgentBrowserLog((line) => lines.push(line));
  log('moved from https://ann:w,o@shop.test:8443/cart?id=(7);k=[1]#a to HTTP://b.test/x.');
  log('at "wss://[::1]:80/a" (see https://c.test), then https://d.test?q=1');
  log('click failed', errorClassOf(new AgentBrowserError('stale-ref', 'of https://a')));
  assert.deepEqual(lines, [
    'moved from https://shop.test:8443 to HTTP://b.test',
    'at "wss://[::1]:80" (see https://c.test), then https://d.test',
    'click failed; error=stale-ref',
  ]);
});

test('scrubs very long lines in linear time', () => {
  const log = createAgentBrowserLog(() => {});
  const startedAt = Date.now();
  for (const part of ['a://', 'a.', '(', 'a://(']) log(part.repeat(500_000));
  assert.ok(Date.now() - startedAt < 30_000);
});
