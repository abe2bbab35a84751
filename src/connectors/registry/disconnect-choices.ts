import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { DisconnectPreferencesStore } from '../disconnect-preferences.ts';
import type { ConnectorDescriptor } from './descriptor.ts';

/**
 * Which of the workspace's own services the person keeps disconnected on this device. A choice that
 * cannot be written holds until the app quits, and the person is told so.
 */
export interface DisconnectChoices {
  isDisconnected(storageKey: string): boolean;
  save(connector: ConnectorDescriptor, disconnected: boolean): void;
  /** The choice that the next start will not know of. */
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
