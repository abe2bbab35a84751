import { join } from 'node:path';
import { createStoredKeys } from './stored-keys.ts';

/**
 * Stores which connectors are connected without authorization. They have no credentials from which
 * the next start could tell that they are connected.
 */
export interface EnabledConnectorsStore {
  readonly path: string;
  isEnabled(storageKey: string): boolean;
  /** Throws if the file cannot be written. */
  enable(storageKey: string): void;
  /** Throws if the file cannot be written. */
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
