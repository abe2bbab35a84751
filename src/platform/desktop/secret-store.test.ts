import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createKeyringKeyStore } from './key-stores.ts';
import { createSecretStore } from './secret-store.ts';

/** Behaves like a system keychain: while locked, it can look empty and refuses to write. */
function createKeyring() {
  const entries = new Map<string, string>();
  const keyring = { locked: false, questions: 0, entries };
  const refuse = () => {
    keyring.questions += 1;
    throw Object.assign(new Error('unlock prompt was dismissed'), { code: 'NoStorageAccess' });
  };
  const entry = (suffix: string) => ({
    getPassword: () => (keyring.locked ? null : (entries.get(suffix) ?? null)),
    setPassword: (value: string) => void (keyring.locked ? refuse() : entries.set(suffix, value)),
    deletePassword: () => entries.delete(suffix),
  });
  return { keyring, keys: createKeyringKeyStore(entry) };
}

test('decrypts texts after a restart, but not with another key', () => {
  const { keyring, keys } = createKeyring();
  const sealed = createSecretStore(keys).encryptString('Grüße, 世界');
  assert.equal(createSecretStore(keys).decryptString(sealed), 'Grüße, 世界');
  assert.equal(keyring.entries.size, 1);

  const elsewhere = createSecretStore(createKeyring().keys);
  const changed = Uint8Array.from(sealed, (byte, index) =>
    index === sealed.length - 1 ? byte ^ 1 : byte,
  );
  assert.throws(() => elsewhere.decryptString(sealed));
  assert.throws(() => createSecretStore(keys).decryptString(changed));
  assert.throws(() => createSecretStore(keys).decryptString(sealed.subarray(0, 20)));
});

test('keeps the key of a locked keychain, and asks again only when the user needs it', () => {
  const { keyring, keys } = createKeyring();
  const sealed = createSecretStore(keys).encryptString('kept');

  let now = 0;
  const store = createSecretStore(keys, () => now);
  keyring.locked = true;
  for (let request = 0; request < 3; request += 1) {
    assert.equal(store.isEncryptionAvailable(), false);
    assert.throws(() => store.decryptString(sealed), /dismissed/);
  }
  assert.equal(keyring.questions, 1);
  assert.equal(store.unlock(), false);
  assert.equal(keyring.questions, 2);

  keyring.locked = false;
  assert.equal(store.isEncryptionAvailable(), false);
  now = 6 * 60_000;
  assert.equal(store.decryptString(sealed), 'kept');
});
