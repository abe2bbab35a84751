import type { SecretStore } from '../../src/platform/index.ts';

/**
 * A secret store for tests, which can lock it, or change its key so that old secrets cannot be
 * read.
 */
export interface Keyring extends SecretStore {
  key: string;
  locked: boolean;
}

export function createKeyring(): Keyring {
  const keyring: Keyring = {
    key: 'k1',
    locked: false,
    isEncryptionAvailable: () => !keyring.locked,
    unlock: () => !keyring.locked,
    encryptString: (text) => Buffer.from(`${keyring.key}${Buffer.from(text).toString('hex')}`),
    decryptString(bytes) {
      const sealed = Buffer.from(bytes).toString();
      if (keyring.locked || !sealed.startsWith(keyring.key)) throw new Error('cannot be opened');
      return Buffer.from(sealed.slice(keyring.key.length), 'hex').toString();
    },
  };
  return keyring;
}
