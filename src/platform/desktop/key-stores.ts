import { mkdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { writeTextAtomic } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';

/** Keeps one key. Both operations throw while the store is locked or absent. */
export interface KeyStore {
  /** Nothing only when there is surely no key: the next one written would replace it. */
  read(): string | undefined;
  write(key: string): void;
}

type Entry = Pick<
  import('@napi-rs/keyring').Entry,
  'getPassword' | 'setPassword' | 'deletePassword'
>;

/** An entry of the system's keyring. People find it there by these names. */
export function systemKeyringEntry(service: string, account: string): Entry {
  // Loaded at the first use: it is machine code, and this system may have none of it.
  const load = createRequire(import.meta.url);
  const keyring: typeof import('@napi-rs/keyring') = load('@napi-rs/keyring');
  // Left to choose, Linux may take a kernel store, which is lost at the next boot.
  return new keyring.Entry(service, account, { linux: { store: 'secret-service' } });
}

export function createKeyringKeyStore(entry: (suffix: string) => Entry): KeyStore {
  return Object.freeze({
    read() {
      const key = entry('').getPassword();
      if (key !== null) return key;
      // A locked keyring can read as empty, but it refuses to write.
      const probe = entry(' (access test)');
      probe.setPassword('test');
      probe.deletePassword();
      return entry('').getPassword() ?? undefined;
    },
    write: (key: string) => entry('').setPassword(key),
  });
}

/** A file beside the data that it protects, so it protects nothing: for development and tests. */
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
