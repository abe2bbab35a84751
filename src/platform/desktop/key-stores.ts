import { mkdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { writeTextAtomic } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';

/** Stores one key. Both operations throw if the store is locked or missing. */
export interface KeyStore {
  /**
   * Returns undefined only if there is certainly no key, because a new key would then replace it.
   */
  read(): string | undefined;
  write(key: string): void;
}

type Entry = Pick<
  import('@napi-rs/keyring').Entry,
  'getPassword' | 'setPassword' | 'deletePassword'
>;

/** Returns an entry of the system keychain, where the user can find it by these names. */
export function systemKeyringEntry(service: string, account: string): Entry {
  // Loaded on demand, because this native module may not support the system.
  const load = createRequire(import.meta.url);
  const keyring: typeof import('@napi-rs/keyring') = load('@napi-rs/keyring');
  // By default, Linux may use a kernel store, which is lost at the next boot.
  return new keyring.Entry(service, account, { linux: { store: 'secret-service' } });
}

export function createKeyringKeyStore(entry: (suffix: string) => Entry): KeyStore {
  return Object.freeze({
    read() {
      const key = entry('').getPassword();
      if (key !== null) return key;
      // A locked keychain can look empty, but it refuses to write.
      const probe = entry(' (access test)');
      probe.setPassword('test');
      probe.deletePassword();
      return entry('').getPassword() ?? undefined;
    },
    write: (key: string) => entry('').setPassword(key),
  });
}

/**
 * Stores the key in a file next to the encrypted data, which protects nothing. For development and
 * tests.
 */
export function createFileKeyStore(path: () => string): KeyStore {
  return Object.freeze({
    read() {
      try {
        return readFileSync(path(), 'utf8');
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return undefined;
        throw error;
      }
    },
    write(key: string) {
      mkdirSync(dirname(path()), { recursive: true, mode: 0o700 });
      writeTextAtomic(path(), key);
    },
  });
}
