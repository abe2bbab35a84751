import { createWaiters, type Waiters } from '../../common/waiters.ts';
import type { ChromeConfirmEnd } from '../confirmation.ts';
import type {
  ChromeAim,
  ChromeDisplayStep,
  ChromePause,
  ChromeSessionDisplay,
  ChromeSessionState,
  ChromeShownConfirmation,
} from '../display.ts';
import { ChromeUserStopped } from './stop-errors.ts';

/** The state of one session that works in the user's Chrome. */
export interface ChromeSessionRecord {
  readonly sessionId: string;
  title?: string;
  turn?: number;
  /** True if the extension shows the session. */
  shown: boolean;
  state: ChromeSessionState;
  tabId: number | null;
  current: ChromeDisplayStep | undefined;
  aim: ChromeAim | undefined;
  steps: ChromeSessionDisplay['steps'];
  pause: ChromePause | undefined;
  confirm: ChromeShownConfirmation | undefined;
  confirmResult: ChromeConfirmEnd | undefined;
  /** The turn that the user has stopped. `turn` is null if it is unknown. */
  stopped: { readonly turn: number | null } | undefined;
  /** Creates the error for calls of a stopped turn. */
  stopError: () => Error;
  stop: AbortController;
  /** Calls that wait for the end of a pause. */
  readonly waiters: Waiters;
  /** Until this time, input in the session's tab belongs to the user's click on the overlay. */
  ownPressUntil: number;
  /** Time when the user last used the session's tab while the agent was idle. */
  usedAt: number;
  idle: NodeJS.Timeout | undefined;
  quiet: NodeJS.Timeout | undefined;
  running: number;
}

export function newSessionRecord(sessionId: string): ChromeSessionRecord {
  return {
    sessionId,
    shown: false,
    state: 'running',
    tabId: null,
    current: undefined,
    aim: undefined,
    steps: [],
    pause: undefined,
    confirm: undefined,
    confirmResult: undefined,
    stopped: undefined,
    stopError: () => new ChromeUserStopped(),
    stop: new AbortController(),
    waiters: createWaiters(),
    ownPressUntil: 0,
    usedAt: Number.NEGATIVE_INFINITY,
    idle: undefined,
    quiet: undefined,
    running: 0,
  };
}

export function toSessionDisplay(record: ChromeSessionRecord): ChromeSessionDisplay {
  const { sessionId, title, state, tabId, current, aim, steps } = record;
  const { pause, confirm, confirmResult } = record;
  return {
    sessionId,
    ...(title !== undefined && { title }),
    state,
    tabId,
    ...(current && { current: { ...current, ...aim } }),
    steps,
    ...(pause && { pause }),
    ...(confirm && { confirm }),
    ...(confirmResult && { confirmResult }),
  };
}
