import { mkdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { atomicText } from '../../common/atomic.ts';
import { errorCode } from '../../common/errors.ts';

/** Keeps one key. Both operations throw while the store is locked or absent. */
export interface KeyStore {
  /** Nothing only when there is surely no key: the next one written would replace it. */
  read(): string | undefined;
  write(key: string): void;
}

/** The system's keyring. People find the entry there by these names. */
export function createSystemKeys(
  names: () => { readonly service: string; readonly account: string },
): KeyStore {
  function entry(suffix = '') {
    // Loaded at the first use: it is machine code, and this system may have none of it.
    const keyring: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)(
      '@napi-rs/keyring',
    );
    const { service, account } = names();
    // Left to choose, Linux may take a kernel store, which is lost at the next boot.
    const options = { linux: { store: 'secret-service' } } as const;
    return new keyring.Entry(service, `${account}${suffix}`, options);
  }

  return Object.freeze({
    read() {
      const key = entry().getPassword();
      if (key !== null) return key;
      // A locked keyring can read as empty, but it refuses to write.
      const probe = entry(' (access test)');
      probe.setPassword('test');
      probe.deletePassword();
      return entry().getPassword() ?? undefined;
    },
    write: (key: string) => entry().setPassword(key),
  });
}

/** A file beside the data that it protects, so it protects nothing: for development and tests. */
export function createFileKeys(path: () => string): KeyStore {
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
      atomicText(path(), key);
    },
  });
}
