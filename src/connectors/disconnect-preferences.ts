import { join } from 'node:path';
import type { Log } from '../common/log.ts';
import { createStoredKeys } from './stored-keys.ts';

/**
 * Stores which services of the workspace the user has disconnected on this computer. All others
 * connect automatically at each start.
 */
export interface DisconnectPreferencesStore {
  readonly path: string;
  isDisconnected(storageKey: string): boolean;
  /** Throws if the file cannot be written. */
  markDisconnected(storageKey: string): void;
  /** Throws if the file cannot be written. */
  clear(storageKey: string): void;
}

const DISCONNECT_PREFERENCES_FILENAME = 'connector-disconnects.json';

export function createDisconnectPreferencesStore(
  userData: string,
  log: Log,
): DisconnectPreferencesStore {
  const keys = createStoredKeys(join(userData, DISCONNECT_PREFERENCES_FILENAME));
  let reported = false;

  function reportUnreadable(): false {
    if (!reported) {
      const effect = 'treating every internal service as not disconnected';
      log(`connector disconnect preferences: stage=read code=unreadable; ${effect}`);
    }
    reported = true;
    return false;
  }

  return Object.freeze<DisconnectPreferencesStore>({
    path: keys.path,
    isDisconnected: (storageKey) => keys.read()?.has(storageKey) ?? reportUnreadable(),
    markDisconnected: keys.add,
    clear: keys.remove,
  });
}
