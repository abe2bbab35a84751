import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDiagnosticRedactor } from './diagnostic-redactor.ts';

test('removes secrets, account names and the home folder from a text', () => {
  const redaction = {
    secrets: ['launch-1', 'launch-1-and-more', 'hunter2', 'admin', 'a"b c/d@5'],
    homeDir: '/data/ann/',
  };
  const cases: readonly (readonly [string, string])[] = [
    [
      'at launch-1-and-more, launch-1, hunter2, admin',
      'at [REDACTED], [REDACTED], [REDACTED], admin',
    ],
    [
      'a"b c/d@5 {"x":"a\\"b c/d@5"} "{\\"x\\":\\"a\\\\\\"b c/d@5\\"}" x=a%22b%20c%2Fd%405',
      '[REDACTED] {"x":"[REDACTED]"} "{\\"x\\":\\"[REDACTED]\\"}" x=[REDACTED]',
    ],
    ['/data/ann/x "/data/ann" /data/annie', '~/x "~" /data/annie'],
    ['Authorization: Basic YW5uOnB3 and more\nnext', 'Authorization: [REDACTED]\nnext'],
    ['curl -H "Authorization: Basic YTpi" x', 'curl -H "Authorization: [REDACTED]" x'],
    ['Authorization: Digest username="a b", response="d"', 'Authorization: [REDACTED]'],
    ['{"authorization":"Digest a=\\"b c\\"","n":1}', '{"authorization":"[REDACTED]","n":1}'],
    ['Set-Cookie: sid=a b; Path=/', 'Set-Cookie: [REDACTED]'],
    ["'set-cookie': [\n 'sid=a',\n 'b=c'\n], n: 1", "'set-cookie': [REDACTED], n: 1"],
    ['sent bearer  abc.def-1, left', 'sent bearer  [REDACTED], left'],
    [
      '"http://x/?launch_token=abc&x=1#code=b"',
      '"http://x/?launch_token=[REDACTED]&x=1#code=[REDACTED]"',
    ],
    ['HTTPS://me:p@w@host/x', 'HTTPS://[REDACTED]@host/x'],
    ['git+https://abc@host/x', 'git+https://[REDACTED]@host/x'],
    ["'postgres://app:p/w@1@host:1/x'", "'postgres://[REDACTED]@host:1/x'"],
    ['http://host:80/@ann https://host/@ann', 'http://host:80/@ann https://host/@ann'],
    ['https://open.feishu.cn/bot/v2/hook/1a-2b', 'https://open.feishu.cn/bot/v2/hook/[REDACTED]'],
    ['https://hooks.slack.com/services/T/B/x', 'https://hooks.slack.com/[REDACTED]'],
    [
      '登录密码：ab&c，"密钥":"a b" 口令为: 12',
      '登录密码：[REDACTED]，"密钥":"[REDACTED]" 口令为: [REDACTED]',
    ],
    ['【密码】：abc 令牌（新）：abc', '【密码】：[REDACTED] 令牌（新）：[REDACTED]'],
    ['App Secret：abc pw=abc', 'App Secret：[REDACTED] pw=[REDACTED]'],
    ["{ 'authorization' => 'Basic YTpi' }", "{ 'authorization' => '[REDACTED]' }"],
    ["[ 'Set-Cookie', 'sid=a', 'Date', 'b' ]", "[ 'Set-Cookie', '[REDACTED]', 'Date', 'b' ]"],
    ['{"operation":"oauth.token","id":"1b"}', '{"operation":"oauth.token","id":"1b"}'],
    ['{"auth": {"password": "a} b"}, "id": 1}', '{"auth": [REDACTED]}, "id": 1}'],
    ['{ token: `a\'b "c` }', '{ token: `[REDACTED]` }'],
    ['tokens: 512, password: 512', 'tokens: 512, password: [REDACTED]'],
    ['{"tokens":{"in":5,"cache":{"read":1}}}', '{"tokens":{"in":5,"cache":{"read":1}}}'],
    ['message: api_key=abc; left', 'message: api_key=[REDACTED]; left'],
    ['{"password":"a\\"b c","n":1}', '{"password":"[REDACTED]","n":1}'],
    [
      '"{\\"password\\":\\"a \\\\\\"b\\\\\\" c\\",\\"n\\":1}"',
      '"{\\"password\\":\\"[REDACTED]\\",\\"n\\":1}"',
    ],
    ['secret="cut in the middle', 'secret="[REDACTED]'],
    ['key sk-12345678_a ask-12345678', 'key [REDACTED] ask-12345678'],
    ['tool --password a-b --max-tokens 512 -v', 'tool --password [REDACTED] --max-tokens 512 -v'],
    ["tool --api-key 'a b' --token -v", "tool --api-key '[REDACTED]' --token -v"],
    ['curl -u ann:pw "http://x"', 'curl -u ann:[REDACTED] "http://x"'],
    [
      'curl -uann:pw --proxy-user=bob:pw -v',
      'curl -uann:[REDACTED] --proxy-user=bob:[REDACTED] -v',
    ],
    [
      'mysql -uroot -pabc && mysql -p -P 1; mkdir -p a',
      'mysql -uroot -p[REDACTED] && mysql -p -P 1; mkdir -p a',
    ],
    [
      `["mysqldump","-pabc"] mariadb -p'a b'`,
      `["mysqldump","-p[REDACTED]"] mariadb -p'[REDACTED]'`,
    ],
    ['sshpass -p abc ssh', 'sshpass -p [REDACTED] ssh'],
    ['redis-cli -a abc ping', 'redis-cli -a [REDACTED] ping'],
    ["[ '-u', 'ann:pw', '-v' ]", "[ '-u', 'ann:[REDACTED]', '-v' ]"],
    [
      '{"run":"curl -sSu \\"ann:p w\\" && tool --password \\"a b\\" -v"}',
      '{"run":"curl -sSu \\"ann:[REDACTED]\\" && tool --password \\"[REDACTED]\\" -v"}',
    ],
    ['DB_PASS=abc SIGNING_KEY=abc pass: 12', 'DB_PASS=[REDACTED] SIGNING_KEY=[REDACTED] pass: 12'],
    ['AccountKey=a+b/c==; "auth":"YTpi"', 'AccountKey=[REDACTED]; "auth":"[REDACTED]"'],
    ['pwd=abc; passphrase: "a b"', 'pwd=[REDACTED]; passphrase: "[REDACTED]"'],
    [
      'private_key: -----BEGIN RSA PRIVATE KEY-----\nMIIE\nab==\n-----END RSA PRIVATE KEY-----\nnext',
      'private_key: [REDACTED] RSA PRIVATE KEY-----[REDACTED]-----END RSA PRIVATE KEY-----\nnext',
    ],
    [
      `ghp_${'a1'.repeat(18)}, AKIA${'A1'.repeat(8)}, xoxb-1-2-ab-cd, npm_${'a1'.repeat(18)}`,
      '[REDACTED], [REDACTED], [REDACTED], [REDACTED]',
    ],
    ['eyJhbGciOiJI.eyJzdWIiOiIx.c2lnbmF0dXJl eyJhbGciOiJI.x', '[REDACTED] eyJhbGciOiJI.x'],
    [
      '/Users/ann/file and c:\\\\users\\\\bob\\\\x',
      '/Users/[USER]/file and c:\\\\users\\\\[USER]\\\\x',
    ],
    ['a token of thanks', 'a token of thanks'],
  ];
  const redact = createDiagnosticRedactor(redaction);
  for (const [text, expected] of cases) assert.equal(redact(text), expected);

  const onWindows = createDiagnosticRedactor({ secrets: [], homeDir: 'C:\\Users\\Ann Lee' });
  assert.equal(
    onWindows('C:\\Users\\Ann Lee\\a C:\\\\Users\\\\Ann Lee\\\\a c:/users/ann lee/a'),
    '~\\a ~\\\\a ~/a',
  );
  assert.equal(onWindows('C:\\Users\\Bob\\a'), 'C:\\Users\\[USER]\\a');
});

const LENGTH = 256 * 1024;

test('redacts a long hostile text quickly', () => {
  const pieces = [
    'a',
    'a.',
    'a-',
    ' ',
    '\\',
    '"',
    'token',
    'token=',
    'token="',
    'token: [',
    'token: {"',
    'token","',
    'token:\\"',
    'authorization ',
    'authorization: a="',
    '://a:',
    '?token',
    'eyJ-',
    'eyJaaaaaaaa.',
    'sk-',
    'xoxb-',
    '--token ',
    '--token',
    '-u a:',
    ' -u',
    ' --user="',
    'mysql -p',
    'sshpass -p"',
    'http://a/hook/',
    '密码',
    '密码：',
    '密码（',
    '-----BEGIN PRIVATE KEY-----',
    '-----BEGIN PRIVATE KEY-----a',
    'bearer ',
    '/home/',
    'C:/Users/',
  ];
  const redact = createDiagnosticRedactor({
    secrets: ['launch-1'],
    homeDir: 'C:\\Users\\ann',
  });
  for (const piece of pieces) {
    const text = `token${piece.repeat(LENGTH / piece.length)}`;
    const { user: before } = process.cpuUsage();
    redact(text);
    const took = (process.cpuUsage().user - before) / 1000;
    assert.ok(took < 1000, `"${piece}" took ${took} ms`);
  }
});
