import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseFeed } from './feed.ts';

const HASH = `${'A'.repeat(86)}==`;

function feed({ version = '1.4.0', url = 'app.zip', sha512 = HASH, size = '1000' } = {}): string {
  return `version: ${version}
files:
  - { url: app.exe, sha512: ${HASH}, size: 1 }
  - { url: "${url}", sha512: ${sha512}, size: ${size} }
`;
}

test('accepts only a file that can be installed and verified', () => {
  const parse = (text: string, processor = 'x64') =>
    parseFeed(text, 'https://download.test/v1.4.0/', { ending: '.zip', processor })?.file;
  const release = { size: 1000, sha512: HASH };
  assert.deepEqual(parse(feed({ url: 'app.zip?signature=hush' })), {
    ...release,
    address: 'https://download.test/v1.4.0/app.zip?signature=hush',
  });
  for (const [what, text] of Object.entries({
    'another ending': feed({ url: 'app.dmg' }),
    'a name that leads elsewhere': feed({ url: '..%2F..%2Fapp.zip' }),
    'no hash': feed({ sha512: 'A' }),
    'no size': feed({ size: '-1' }),
    'no version': feed({ version: 'next' }),
    'a web page': '<!doctype html><title>Log in</title>',
    // Parsing this would take minutes.
    'only brackets': '['.repeat(100_000),
  })) {
    assert.equal(parse(text), undefined, what);
  }

  for (const [urls, forIntel, forApple] of [
    [['app-arm64-mac.zip', 'app-x64-mac.zip'], 1, 0],
    [['app-arm64-mac.zip', 'app-mac.zip'], 1, 0],
    [['app-1.4.0.universal.zip'], 0, 0],
    [['app-x64.zip'], 0, 0],
    [['app-arm64.zip'], undefined, 0],
  ] as const) {
    const files = urls.map((url) => `  - { url: ${url}, sha512: ${HASH}, size: 1 }`);
    const text = ['version: 1.4.0', 'files:', ...files].join('\n');
    const chosen = ['x64', 'arm64'].map((processor) => parse(text, processor)?.address);
    const expected = [forIntel, forApple].map((index) =>
      index === undefined ? undefined : `https://download.test/v1.4.0/${urls[index]}`,
    );
    assert.deepEqual(chosen, expected);
  }
});
