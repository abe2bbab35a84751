import { wait } from '../common/wait.ts';
import type { SessionManager, SessionState } from './session.ts';

/**
 * Numbers the changes of the signed-in user for the harness. It is another process, which cannot get
 * the signal of `SignedInState`, so it waits for the next version instead.
 */
export interface IdentityWatch {
  readonly state: {
    /** Null if nobody is signed in. */
    readonly identity: string | null;
    /** Starts at 1 and increases with every change of the identity. */
    readonly version: number;
  };
  start(): void;
  /** Resolves all pending `untilChanged` calls. */
  stop(): void;
  /** Resolves at the next change, after the timeout, or when the signal aborts. Never rejects. */
  untilChanged(milliseconds: number, signal: AbortSignal): Promise<void>;
}

export interface IdentityWatchOptions {
  readonly session: Pick<SessionManager, 'getState' | 'subscribe'>;
  readonly identityOf: (state: SessionState) => string | null;
  /** Called before `state` changes, to end what belongs to the former user. */
  readonly onChange?: () => void;
}

export function createIdentityWatch(options: IdentityWatchOptions): IdentityWatch {
  const { session, identityOf, onChange } = options;
  let state: IdentityWatch['state'] = { identity: identityOf(session.getState()), version: 1 };
  /** Aborted at each change, which resolves all pending `untilChanged` calls. */
  let change = new AbortController();
  let unsubscribe = () => {};

  function resolveWaiting(): void {
    const ended = change;
    change = new AbortController();
    ended.abort();
  }

  function follow(changed: SessionState): void {
    const identity = identityOf(changed);
    if (identity === state.identity) return;
    onChange?.();
    state = { identity, version: state.version + 1 };
    resolveWaiting();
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
      resolveWaiting();
    },
    untilChanged: (milliseconds, signal) =>
      wait(milliseconds, AbortSignal.any([change.signal, signal])),
  });
}
