import { wait } from '../common/wait.ts';
import type { SessionManager, SessionState } from './session.ts';

/** Who is signed in, for callers who keep what belongs to a person and wait for the next one. */
export interface IdentityWatch {
  readonly state: {
    /** Null for nobody. */
    readonly identity: string | null;
    /** Grows with every change of the identity. */
    readonly version: number;
  };
  start(): void;
  /** Also ends the waiting. */
  stop(): void;
  /** Settles at the next change, when the time is up, or when the signal fires. Never fails. */
  untilChanged(milliseconds: number, signal: AbortSignal): Promise<void>;
}

export interface IdentityWatchOptions {
  readonly session: Pick<SessionManager, 'getState' | 'subscribe'>;
  readonly identityOf: (state: SessionState) => string | null;
  /** Ends what belongs to whoever is leaving, before anybody hears of it. */
  readonly onChange?: () => void;
}

export function createIdentityWatch(options: IdentityWatchOptions): IdentityWatch {
  const { session, identityOf, onChange } = options;
  let state: IdentityWatch['state'] = { identity: identityOf(session.getState()), version: 1 };
  /** Ends the waiting for another state. */
  let change = new AbortController();
  let unsubscribe = () => {};

  function wakeEverybody(): void {
    const ended = change;
    change = new AbortController();
    ended.abort();
  }

  function follow(changed: SessionState): void {
    const identity = identityOf(changed);
    if (identity === state.identity) return;
    onChange?.();
    state = { identity, version: state.version + 1 };
    wakeEverybody();
  }

  return Object.freeze<IdentityWatch>({
    get state() {
      return state;
    },
    start() {
      follow(session.getState());
      unsubscribe = session.subscribe(follow);
    },
    stop() {
      unsubscribe();
      wakeEverybody();
    },
    untilChanged: (milliseconds, signal) =>
      wait(milliseconds, AbortSignal.any([change.signal, signal])),
  });
}
