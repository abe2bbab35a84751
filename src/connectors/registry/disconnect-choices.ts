import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { DisconnectPreferencesStore } from '../disconnect-preferences.ts';
import type { ConnectorDescriptor } from './descriptor.ts';

/**
 * Remembers which services of the workspace the user has disconnected on this computer. A choice
 * that cannot be saved is kept until the app quits, and the user is told.
 */
export interface DisconnectChoices {
  isDisconnected(storageKey: string): boolean;
  save(connector: ConnectorDescriptor, disconnected: boolean): void;
  /** Returns the user's last choice if it could not be saved. */
  notSaved(storageKey: string): 'disconnect' | 'connect' | undefined;
}

export function createDisconnectChoices(
  store: DisconnectPreferencesStore,
  log: Log,
): DisconnectChoices {
  const unsaved = new Map<string, boolean>();
  return Object.freeze<DisconnectChoices>({
    isDisconnected: (storageKey) => unsaved.get(storageKey) ?? store.isDisconnected(storageKey),
    save({ id, storageKey }, disconnected) {
      try {
        if (disconnected) store.markDisconnected(storageKey);
        else store.clear(storageKey);
        unsaved.delete(storageKey);
      } catch (error) {
        unsaved.set(storageKey, disconnected);
        const stage = disconnected ? 'save-disconnect' : 'clear-disconnect';
        const reason = `stage=${stage} code=write_failed (${describeError(error)})`;
        log(`[connector=${JSON.stringify(id)}] disconnect preference: ${reason}`);
      }
    },
    notSaved(storageKey) {
      const disconnected = unsaved.get(storageKey);
      if (disconnected === undefined) return undefined;
      return disconnected ? 'disconnect' : 'connect';
    },
  });
}
