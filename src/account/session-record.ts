import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import type { AuthRecord, AuthStore } from './auth-store.ts';

/**
 * Keeps the stored session while the store does not work. Changes that could not be written are
 * kept in memory and written later. If the file cannot be read, the last known record is used.
 */
export interface SessionRecord {
  read(): AuthRecord;
  /** Replaces the stored session. Throws if the new one could not be stored. */
  replace(session: Required<AuthRecord>): void;
  /**
   * Merges the changes into the session. Never throws, because a former refresh token is already
   * invalid.
   */
  change(changes: AuthRecord): void;
  clear(): void;
}

export function createSessionRecord(store: AuthStore, log: Log): SessionRecord {
  let record: AuthRecord = {};
  let unsaved = false;

  function latest(): AuthRecord {
    if (!unsaved) record = store.read() ?? record;
    return record;
  }

  function save(): void {
    try {
      store.write(record);
      unsaved = false;
    } catch (error) {
      if (!unsaved)
        log(`the session stays in memory until it can be stored (${describeError(error)})`);
      unsaved = true;
    }
  }

  return Object.freeze<SessionRecord>({
    read() {
      if (unsaved) save();
      return latest();
    },
    replace(session) {
      store.write(session);
      record = session;
      unsaved = false;
    },
    change(changes) {
      record = { ...latest(), ...changes };
      save();
    },
    clear() {
      record = {};
      unsaved = false;
      store.clear();
    },
  });
}
