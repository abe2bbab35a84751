import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import type { AuthRecord, AuthStore } from './auth-store.ts';

/**
 * The stored session, carried through a store that fails for a while. What the store did not take
 * is kept here and written at the next chance; while the file cannot be read, the last known record
 * stands in for it.
 */
export interface SessionRecord {
  read(): AuthRecord;
  /** Puts a new session in the place of whatever was there. Throws when it could not be stored. */
  replace(session: Required<AuthRecord>): void;
  /** Never fails: a refresh token that was exchanged for this one is already worthless. */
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
