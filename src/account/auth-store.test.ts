import assert from 'node:assert/strict';
import fs, { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type AuthRecord, createAuthStore } from './auth-store.ts';

/** Creates a store in a folder of its own, with a key that a test can change. */
function start(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-auth-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const log: string[] = [];
  const keychain = { key: 'k1', available: true };
  const store = createAuthStore(join(folder, 'user data'), {
    cipher: {
      isEncryptionAvailable: () => keychain.available,
      unlock: () => keychain.available,
      encryptString: (text) => Buffer.from(`${keychain.key}${text}`),
      decryptString(bytes) {
        const text = Buffer.from(bytes).toString();
        if (!text.startsWith(keychain.key)) throw new Error('another key');
        return text.slice(keychain.key.length);
      },
    },
    log: (line) => log.push(line),
  });
  return { store, keychain, log };
}

const SESSION: AuthRecord = { refreshToken: 'secret', organizationId: 'o', organizationName: 'O' };
const plain = (record: AuthRecord | undefined) => record && JSON.parse(JSON.stringify(record));

test('stores the session encrypted, merges changes, and clears it', (t) => {
  const { store } = start(t);
  assert.deepEqual(store.read(), {});
  store.write(SESSION);
  const file = readFileSync(store.path, 'utf8');
  assert.match(file, /^\{"format":"safeStorage","ciphertext":"[\w+/=]+"\}$/);
  assert.ok(!file.includes('secret'));
  store.write({ organizationId: 'o2', organizationName: undefined });
  assert.deepEqual(plain(store.read()), { refreshToken: 'secret', organizationId: 'o2' });
  store.clear();
  store.clear();
  assert.deepEqual(store.read(), {});
});

test('clears the session although files cannot be deleted', (t) => {
  const { store } = start(t);
  store.write(SESSION);
  const deletion = t.mock.method(fs, 'rmSync', () => {
    throw new Error('EPERM');
  });
  syncBuiltinESMExports();
  try {
    store.clear();
  } finally {
    deletion.mock.restore();
    syncBuiltinESMExports();
  }
  assert.equal(deletion.mock.callCount(), 1);
  assert.deepEqual(store.read(), {});
});

test('stores a session although a folder has taken the place of the file', (t) => {
  const { store } = start(t);
  mkdirSync(store.path, { recursive: true });
  store.write(SESSION);
  assert.deepEqual(plain(store.read()), SESSION);
});

test('leaves a file alone that cannot be decrypted now, and ignores a damaged one', (t) => {
  const { store, keychain, log } = start(t);
  store.write(SESSION);
  keychain.key = 'k2';
  assert.equal(store.read(), undefined);
  assert.equal(store.read(), undefined);
  assert.equal(log.length, 1);
  keychain.key = 'k1';
  assert.deepEqual(plain(store.read()), SESSION);

  for (const damaged of ['', '[]', 'null', '{"format":"safeStorage"}', '{"ciphertext":7}']) {
    writeFileSync(store.path, damaged);
    assert.deepEqual(store.read(), {}, damaged);
  }
});

test('stores nothing without encryption, but reads an unencrypted file until it can encrypt it', (t) => {
  const { store, keychain, log } = start(t);
  store.write({});
  const cleartext = JSON.stringify({ ...SESSION, extra: 1, user: { id: 'u', email: '' } });
  writeFileSync(store.path, cleartext);
  keychain.available = false;
  const expected = { ...SESSION, user: { id: 'u' } };
  assert.deepEqual(plain(store.read()), expected);
  assert.deepEqual(plain(store.read()), expected);
  assert.equal(log.length, 1);
  assert.throws(() => store.write({ accessToken: 'a' }), { code: 'encryption-unavailable' });
  assert.equal(readFileSync(store.path, 'utf8'), cleartext);

  keychain.available = true;
  assert.deepEqual(plain(store.read()), expected);
  assert.ok(!readFileSync(store.path, 'utf8').includes('secret'));
  assert.deepEqual(plain(store.read()), expected);
});
