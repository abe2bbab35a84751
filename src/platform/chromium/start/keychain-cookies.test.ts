import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../../tests/support/folder.ts';
import { protectKeychainCookies } from './keychain-cookies.ts';

test('keeps cookies that need the keychain while the browser runs without it', (t) => {
  const folder = folderWith(t, {
    'shop/Cookies': 'a login, v11 and encrypted',
    'shop/Cookies-journal': 'an interrupted change',
    'news/Cookies': 'a login, v10 and encrypted',
    'empty/Preferences': '{}',
  });
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');

  // The user declines twice in a row.
  for (const login of ['first', 'second']) {
    protectKeychainCookies(folder, false);
    assert.equal(read('news/Cookies'), 'a login, v10 and encrypted');
    assert.throws(() => read('shop/Cookies-journal'), { code: 'ENOENT' });
    writeFileSync(join(folder, 'shop/Cookies'), `${login} login for /api/v11, v10 and encrypted`);
  }
  for (let start = 1; start <= 2; start += 1) {
    protectKeychainCookies(folder, true);
    assert.equal(read('shop/Cookies'), 'a login, v11 and encrypted');
    assert.equal(read('shop/Cookies-journal'), 'an interrupted change');
  }
  assert.equal(read('news/Cookies'), 'a login, v10 and encrypted');
});
