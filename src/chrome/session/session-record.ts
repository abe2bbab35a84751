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

/** One conversation that works in the person's Chrome. */
export interface ChromeSessionRecord {
  readonly sessionId: string;
  title?: string;
  turn?: number;
  /** Whether Chrome shows anything of it. */
  shown: boolean;
  state: ChromeSessionState;
  tabId: number | null;
  current: ChromeDisplayStep | undefined;
  aim: ChromeAim | undefined;
  steps: ChromeSessionDisplay['steps'];
  pause: ChromePause | undefined;
  confirm: ChromeShownConfirmation | undefined;
  confirmResult: ChromeConfirmEnd | undefined;
  /** The person has stopped that turn; null when nobody knew which it was. */
  stopped: { readonly turn: number | null } | undefined;
  /** What calls of a stopped turn are told. */
  stopError: () => Error;
  stop: AbortController;
  /** Calls that wait for the end of a pause. */
  readonly waiters: Waiters;
  /** Until then input on its tab is the person's press on a button that we draw. */
  ownPressUntil: number;
  /** When the person last used its tab while the agent was idle. */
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
