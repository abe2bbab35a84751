import { join } from 'node:path';
import { createStoredKeys } from './stored-keys.ts';

/**
 * The storage keys of the connectors whose servers asked for no authorization: they come back connected
 * at the next start, without any credentials.
 */
export interface EnabledConnectorsStore {
  readonly path: string;
  isEnabled(storageKey: string): boolean;
  /** Throws when it cannot be written. */
  enable(storageKey: string): void;
  /** The same. */
  disable(storageKey: string): void;
  ids(): readonly string[];
}

const ENABLED_CONNECTORS_FILENAME = 'connector-enablement.json';

export function createEnabledConnectorsStore(userData: string): EnabledConnectorsStore {
  const keys = createStoredKeys(join(userData, ENABLED_CONNECTORS_FILENAME));
  return Object.freeze<EnabledConnectorsStore>({
    path: keys.path,
    isEnabled: (storageKey) => keys.read()?.has(storageKey) ?? false,
    enable: keys.add,
    disable: keys.remove,
    ids: () => [...(keys.read() ?? [])],
  });
}
