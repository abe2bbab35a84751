import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redact } from './redact.ts';

test('removes only secrets and account names from a text', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['sent bearer  abc.def-1, then left', 'sent bearer  [REDACTED], then left'],
    ['Authorization: Bearer abc', 'Authorization: [REDACTED] [REDACTED]'],
    ['Authorization: Bearer abc, x=1', 'Authorization: [REDACTED] [REDACTED], x=1'],
    ['Authorization: Basic YTpi\nnext', 'Authorization: [REDACTED]\nnext'],
    ['authorization: Digest username="a b", nonce=c, response="d"', 'authorization: [REDACTED]'],
    ['{"authorization":"Digest a=\\"b c\\"","n":1}', '{"authorization":[REDACTED],"n":1}'],
    ['"{\\"password\\":\\"a b\\",\\"n\\":1}"', '"{\\"password\\":\\"[REDACTED]\\",\\"n\\":1}"'],
    ['{"refresh_token":"a b","n":1}', '{"refresh_token":[REDACTED],"n":1}'],
    ['{"password":"a\\"b c","n":1}', '{"password":[REDACTED],"n":1}'],
    ["myApiKey = 'x y'; next", 'myApiKey = [REDACTED]; next'],
    ['?launch_token=abc&x=1', '?launch_token=[REDACTED]'],
    ['key sk-12345678_a end', 'key [REDACTED] end'],
    ['ask-12345678 and sk-1234567', 'ask-12345678 and sk-1234567'],
    ['HTTPS://me:p@w@host/x', 'HTTPS://[REDACTED]@host/x'],
    ['git+https://abc@host/x', 'git+https://[REDACTED]@host/x'],
    ['postgres://app:pw@host/x', 'postgres://[REDACTED]@host/x'],
    ['密码：abc 新令牌: "a b"', '密码：[REDACTED] 新令牌: "[REDACTED]"'],
    ["Map(1) { 'password' => 'a b' }", "Map(1) { 'password' => [REDACTED] }"],
    ['/Users/ann/file and c:\\users\\bob\\x', '/home/[USER]/file and C:\\Users\\[USER]\\x'],
    ['tool --password a-b -v; token: 512', 'tool --password [REDACTED] -v; token: [REDACTED]'],
    ['a token of thanks', 'a token of thanks'],
  ];
  for (const [text, expected] of cases) assert.equal(redact(text), expected);
});

test('redacts a long hostile text quickly', () => {
  const half = 100_000;
  const texts = [
    `http://${'a:'.repeat(half)}`,
    `authorization: Digest ${'="a"b'.repeat(half)}`,
    `authorization: Digest ${', a'.repeat(half)}`,
    'token="a'.repeat(half),
    `sk-${'-'.repeat(half)}`,
  ];
  const before = process.cpuUsage();
  for (const text of texts) redact(text);
  const { user } = process.cpuUsage(before);
  assert.ok(user < 2_000_000, `took ${user / 1000} ms`);
});
