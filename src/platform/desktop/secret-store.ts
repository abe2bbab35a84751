import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { errorCode } from '../../common/errors.ts';
import type { SecretStore } from '../platform.ts';
import type { KeyStore } from './key-stores.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** After the user has declined to unlock the keychain, they are not asked again for this time. */
const DECLINED_FOR_MS = 5 * 60_000;

/**
 * Encrypts texts with one random key from the key store. The result consists of nonce, tag and
 * encrypted text.
 */
export function createSecretStore(
  keys: KeyStore,
  now: () => number = () => performance.now(),
): SecretStore {
  let cachedKey: Buffer | undefined;
  let declined: { readonly until: number; readonly error: unknown } | undefined;

  /** Returns the key. Throws if the key store is locked or missing. */
  function key(): Buffer {
    if (cachedKey) return cachedKey;
    if (declined && now() < declined.until) throw declined.error;
    try {
      cachedKey = readKey(keys);
      return cachedKey;
    } catch (error) {
      if (errorCode(error) === 'NoStorageAccess')
        declined = { until: now() + DECLINED_FOR_MS, error };
      throw error;
    }
  }

  function isEncryptionAvailable(): boolean {
    try {
      return key().length === KEY_BYTES;
    } catch {
      return false;
    }
  }

  return Object.freeze({
    isEncryptionAvailable,
    unlock() {
      declined = undefined;
      return isEncryptionAvailable();
    },
    encryptString(text: string) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key(), nonce);
      const encrypted = [cipher.update(text, 'utf8'), cipher.final()];
      return Buffer.concat([nonce, cipher.getAuthTag(), ...encrypted]);
    },
    decryptString(bytes: Uint8Array) {
      const nonce = bytes.subarray(0, NONCE_BYTES);
      const tag = bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES);
      const decipher = createDecipheriv(CIPHER, key(), nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(tag);
      const text = decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([text, decipher.final()]).toString('utf8');
    },
  });
}

function readKey(keys: KeyStore): Buffer {
  const stored = keys.read();
  if (stored !== undefined) {
    const key = Buffer.from(stored, 'base64');
    if (key.length !== KEY_BYTES) throw new Error('The stored key is damaged.');
    return key;
  }
  const key = randomBytes(KEY_BYTES);
  keys.write(key.toString('base64'));
  return key;
}
