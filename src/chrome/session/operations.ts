import { errorClassOf } from '../../common/errors.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { createSignal } from '../../common/signal.ts';
import type { AgentHandoff } from '../../page-automation/index.ts';
import type { ChromeCaller } from '../caller.ts';
import type { ChromeConfirmEnd } from '../confirmation.ts';
import type {
  ChromeAim,
  ChromeDeskPause,
  ChromeDisplayEvent,
  ChromeDisplaySnapshot,
  ChromeDisplayStep,
  ChromeOperation,
  ChromePause,
  ChromeSessionState,
  ChromeShownConfirmation,
} from '../display.ts';
import { toDisplayText } from './display-step.ts';
import { createInputWatch, type InputWatch } from './input-watch.ts';
import { type ChromeSessionRecord, newSessionRecord, toSessionDisplay } from './session-record.ts';
import { ChromeUserReclaimed, ChromeUserStopped, ChromeWaitCancelled } from './stop-errors.ts';

export interface ChromeOperationsOptions {
  readonly theme: () => 'light' | 'dark';
  readonly locale: () => Language;
  /** Shows a session in the app. */
  readonly reveal: (sessionId: string) => void;
  readonly log: Log;
}

type Confirmation = Extract<ChromeDisplayEvent, { kind: 'confirm' }>;
type UserInput = Extract<ChromeDisplayEvent, { kind: 'user-input' }>;

/** Time without a call after which a session is forgotten. */
const IDLE_MS = 10 * 60_000;
/** Time without a call after which a session counts as idle. The agent thinks between two calls. */
const QUIET_MS = 3000;
/** A user whose last input was within this time is still using the page. */
const IN_USE_MS = 2000;
/** Input within this time after a click on the overlay belongs to that click. */
const OWN_PRESS_MS = 1500;
const MAX_DISPLAY_STEPS = 30;

/**
 * The state of each session that works in the user's Chrome, and what the user can do about it:
 * pause, continue, stop, take the pages back.
 */
export class ChromeOperations {
  readonly #options: ChromeOperationsOptions;
  readonly #sessions = new Map<string, ChromeSessionRecord>();
  readonly #input: InputWatch;
  readonly #changed = createSignal<[]>((error) =>
    this.#options.log(`display listener failed; error=${errorClassOf(error)}`),
  );
  readonly #done = createSignal<[sessionId: string]>((error) =>
    this.#options.log(`a done listener failed; error=${errorClassOf(error)}`),
  );
  readonly #handedOff = createSignal<[sessionId: string]>((error) =>
    this.#options.log(`a hand-off listener failed; error=${errorClassOf(error)}`),
  );
  readonly #confirmAnswered = createSignal<[event: Confirmation]>((error) =>
    this.#options.log(`a confirmation listener failed; error=${errorClassOf(error)}`),
  );

  constructor(options: ChromeOperationsOptions) {
    this.#options = options;
    this.#input = createInputWatch(options.log);
  }

  /** Called when the extension has to show another state. */
  readonly onChange = this.#changed.subscribe;
  /** Called when a session is done in Chrome for now. */
  readonly onDone = this.#done.subscribe;
  /** Called when the agent waits for the user to do something in Chrome. */
  readonly onHandoff = this.#handedOff.subscribe;
  readonly onConfirmAnswer = this.#confirmAnswered.subscribe;

  refresh(): void {
    this.#changed.emit();
  }

  snapshot(): ChromeDisplaySnapshot {
    const { theme, locale } = this.#options;
    const sessions = [...this.#sessions.values()]
      .filter(({ shown }) => shown)
      .map(toSessionDisplay);
    return { theme: theme(), locale: locale(), sessions };
  }

  paused(): readonly ChromeDeskPause[] {
    return [...this.#sessions.values()].flatMap(({ shown, state, pause, sessionId, tabId }) =>
      shown && state === 'paused' && pause ? [{ sessionId, tabId, ...pause }] : [],
    );
  }

  /**
   * Starts a call. While the session is paused, waits until the pause has ended. Rejects if the
   * user has stopped this turn.
   */
  async begin(
    caller: ChromeCaller,
    step: ChromeDisplayStep,
    signal: AbortSignal,
  ): Promise<ChromeOperation> {
    const record = this.#sessions.get(caller.sessionId) ?? newSessionRecord(caller.sessionId);
    this.#sessions.set(caller.sessionId, record);
    if (caller.title !== undefined) record.title = caller.title;
    // Needs the previous turn, which is replaced below.
    this.#clearStalePause(record, caller);
    if (caller.turn === record.turn) this.#pauseInUse(record);
    if (caller.turn !== undefined) record.turn = caller.turn;
    this.#armIdle(record);
    clearTimeout(record.quiet);
    if (isStopped(record, caller)) throw record.stopError();
    while (record.shown && record.state === 'paused') {
      await record.waiters.wait(signal, waitCancelled);
      if (isStopped(record, caller)) throw record.stopError();
    }
    if (record.stop.signal.aborted) record.stop = new AbortController();
    record.shown = true;
    if (record.state !== 'awaiting-confirm') record.state = 'running';
    record.confirmResult = undefined;
    record.current = step;
    record.aim = undefined;
    record.running += 1;
    this.#changed.emit();
    return this.#operationOf(record, step, signal);
  }

  #operationOf(
    record: ChromeSessionRecord,
    step: ChromeDisplayStep,
    signal: AbortSignal,
  ): ChromeOperation {
    const stop = record.stop.signal;
    let ended = false;
    const end: ChromeOperation['end'] = (outcome) => {
      if (ended) return;
      ended = true;
      record.running -= 1;
      if (!stop.aborted) {
        const isCurrent = record.current === step;
        const name = isCurrent ? record.aim?.name : undefined;
        const finished = { ...step, ...(name && { name }), ...(outcome && { outcome }) };
        record.steps = [...record.steps, finished].slice(-MAX_DISPLAY_STEPS);
        if (isCurrent) record.current = record.aim = undefined;
        this.#armIdle(record);
        this.#notifyIfShown(record);
      }
      this.#armQuiet(record);
    };
    let focused: number | undefined;
    return Object.freeze<ChromeOperation>({
      signal: AbortSignal.any([signal, stop]),
      get stopped() {
        return stop.aborted;
      },
      get stopError() {
        return stop.reason ?? new ChromeUserStopped();
      },
      focus: (tabId) => {
        if (ended || focused === tabId) return;
        focused = tabId;
        if (record.tabId === tabId) return;
        record.tabId = tabId;
        this.#notifyIfShown(record);
      },
      end,
    });
  }

  /**
   * Pauses the session until the user has done what the agent cannot do, and has pressed
   * "Continue".
   */
  async handoff(sessionId: string, request: AgentHandoff, signal: AbortSignal): Promise<void> {
    const record = this.#sessions.get(sessionId);
    if (!record) throw waitCancelled();
    const stop = record.stop.signal;
    const pause: ChromePause = { cause: 'handoff', ...request };
    record.pause = pause;
    record.shown = true;
    record.state = 'paused';
    this.#options.log(`handoff requested; session=${sessionId} reason=${request.reason}`);
    this.#changed.emit();
    this.#handedOff.emit(sessionId);
    try {
      await record.waiters.wait(AbortSignal.any([signal, stop]), waitCancelled);
    } catch (error) {
      if (stop.aborted) throw record.stopError();
      if (record.pause === pause) {
        endPause(record);
        this.#armTimers(record);
        this.#changed.emit();
      }
      throw error;
    }
    if (stop.aborted) throw record.stopError();
  }

  /** Shows a question in Chrome. Without one, removes it and shows the result. */
  setConfirm(
    sessionId: string,
    confirm: ChromeShownConfirmation | undefined,
    result?: ChromeConfirmEnd,
  ): void {
    const record = this.#sessions.get(sessionId);
    if (!record) return;
    record.confirm = confirm;
    if (confirm) {
      record.shown = true;
      record.state = 'awaiting-confirm';
    } else {
      if (result) record.confirmResult = result;
      if (record.state === 'awaiting-confirm') {
        record.state = record.pause ? 'paused' : 'running';
        this.#armTimers(record);
      }
    }
    this.#changed.emit();
  }

  /**
   * Sets the element that the current call works on. Undefined values don't replace earlier ones.
   */
  aim(sessionId: string, { rect, name }: ChromeAim): void {
    const record = this.#sessions.get(sessionId);
    if (!record?.current) return;
    const box = wholeRect(rect) ?? record.aim?.rect;
    const shown = toDisplayText(name) ?? record.aim?.name;
    record.aim = { ...(box && { rect: box }), ...(shown && { name: shown }) };
    this.#notifyIfShown(record);
  }

  /** Returns true if events in that tab may come from a call, and not from the user. */
  readonly isAtWork = (tabId: number): boolean =>
    this.#sessionsOn(tabId).some(({ running, state }) => running > 0 && state === 'running');

  /**
   * Runs a command that clicks or types for the agent, so that it does not count as the user's
   * input.
   */
  agentInput<Value>(tabId: number, run: () => Promise<Value>): Promise<Value> {
    return this.#input.agentInput(tabId, run);
  }

  /** Pauses the session. The current call continues, and the next one waits. */
  pause(sessionId: string, cause: 'user' | 'user-input'): boolean {
    const record = this.#sessions.get(sessionId);
    if (!record?.shown || record.state === 'paused') return false;
    if (record.state === 'idle') {
      this.#options.log(`pause of an idle session ignored; session=${sessionId} cause=${cause}`);
      return false;
    }
    record.state = 'paused';
    record.pause = { cause };
    this.#options.log(`paused; session=${sessionId} cause=${cause}`);
    this.#changed.emit();
    return true;
  }

  resume(sessionId: string): boolean {
    const record = this.#sessions.get(sessionId);
    if (record?.state !== 'paused') return false;
    endPause(record);
    this.#options.log(`resumed; session=${sessionId}`);
    this.#armTimers(record);
    this.#changed.emit();
    record.waiters.wake();
    return true;
  }

  /** Ends the agent's work in Chrome for this turn. */
  stop(sessionId: string): boolean {
    const record = this.#sessions.get(sessionId);
    if (!record?.shown) return false;
    this.#options.log(`stopped by the user; session=${sessionId}`);
    this.#endTurn(record, () => new ChromeUserStopped());
    this.#changed.emit();
    this.#done.emit(sessionId);
    return true;
  }

  /** Call when the user has taken the pages back. */
  reclaim(sessionId: string): void {
    const record = this.#sessions.get(sessionId);
    if (!record) return;
    const { shown } = record;
    this.#options.log(`pages handed back; session=${sessionId}`);
    this.#endTurn(record, () => new ChromeUserReclaimed());
    if (shown) this.#changed.emit();
  }

  #endTurn(record: ChromeSessionRecord, stopError: () => Error): void {
    record.stopped = { turn: record.turn ?? null };
    record.stopError = stopError;
    hide(record);
    record.current = record.aim = undefined;
    record.steps = [];
    record.tabId = null;
    clearTimeout(record.quiet);
    // Must happen before the waiters wake, so that a hand-off among them knows that it was stopped.
    record.stop.abort(stopError());
    record.waiters.wake(stopError);
    this.#armIdle(record);
  }

  turnEnded(sessionId: string, turn?: number): void {
    const { log } = this.#options;
    const record = this.#sessions.get(sessionId);
    if (turn !== undefined && record?.turn !== undefined && record.turn > turn) {
      log(
        `end of an earlier turn ignored; session=${sessionId} turn=${turn} latest=${record.turn}`,
      );
      return;
    }
    if (record) {
      this.#forget(record);
      record.waiters.wake(waitCancelled);
      this.#notifyIfShown(record);
    }
    log(`turn ended; session=${sessionId}${turn === undefined ? '' : ` turn=${turn}`}`);
    this.#done.emit(sessionId);
  }

  /** Ends all turns. Call when the browser plugin was switched off. */
  endAllTurns(): void {
    for (const sessionId of this.#sessions.keys()) this.turnEnded(sessionId);
  }

  /** Call when the user has moved a tab out of the session's group. */
  tabLeft(tabId: number): void {
    for (const { sessionId } of this.#sessionsOn(tabId)) {
      this.#options.log(`tab left the session it showed; session=${sessionId} tab=${tabId}`);
    }
    this.tabRemoved(tabId);
  }

  tabRemoved(tabId: number): void {
    this.#input.forgetTab(tabId);
    const on = this.#sessionsOn(tabId);
    for (const record of on) record.tabId = null;
    if (on.some(({ shown }) => shown)) this.#changed.emit();
  }

  #sessionsOn(tabId: number): readonly ChromeSessionRecord[] {
    return [...this.#sessions.values()].filter((record) => record.tabId === tabId);
  }

  /** Call when the extension has disconnected. A stop still holds until its turn ends. */
  disconnected(notConnected: () => Error): void {
    const records = [...this.#sessions.values()];
    const shown = records.some((record) => record.shown);
    for (const record of records) {
      record.waiters.wake(notConnected);
      clearTimeout(record.quiet);
      if (!record.stopped && record.running === 0) this.#forget(record);
      hide(record);
    }
    this.#input.forgetAll();
    if (shown) this.#changed.emit();
  }

  handleEvent(event: ChromeDisplayEvent): void {
    if (event.kind === 'control' || event.kind === 'confirm') {
      const record = this.#sessions.get(event.sessionId);
      if (record) record.ownPressUntil = performance.now() + OWN_PRESS_MS;
    }
    switch (event.kind) {
      case 'control':
        if (event.action === 'pause') this.pause(event.sessionId, 'user');
        else this[event.action](event.sessionId);
        return;
      case 'confirm':
        this.#confirmAnswered.emit(event);
        return;
      case 'reveal':
        this.#options.reveal(event.sessionId);
        return;
      case 'user-input':
        this.userInput(event);
    }
  }

  /** Pauses the session when the user uses the page that the agent works on. */
  userInput(event: UserInput): void {
    const { tabId, hints = {} } = event;
    if (hints.agent || this.#input.isAgentInput(tabId)) {
      this.#input.logIgnoredInput(event, 'agent-input');
      return;
    }
    const on = this.#sessionsOn(tabId).filter(({ shown }) => shown);
    for (const record of on) {
      const { sessionId, state, ownPressUntil } = record;
      const isOwnPress = hints.ownPress || performance.now() < ownPressUntil;
      const why = isOwnPress ? 'own-press' : IGNORED_IN[state];
      if (why === 'idle') record.usedAt = performance.now();
      if (why) this.#input.logIgnoredInput(event, why, sessionId);
      else this.pause(sessionId, 'user-input');
    }
    if (on.length === 0) this.#input.logIgnoredInput(event, 'not-operated');
  }

  dispose(): void {
    for (const record of this.#sessions.values()) {
      this.#forget(record);
      record.waiters.wake(waitCancelled);
    }
    this.#input.forgetAll();
  }

  /** Ends a pause of an earlier turn, because the user's next message tells the agent to go on. */
  #clearStalePause(record: ChromeSessionRecord, { turn }: ChromeCaller): void {
    const { pause, waiters, running, sessionId } = record;
    const isNewTurn = turn !== undefined && record.turn !== undefined && turn !== record.turn;
    if (!isNewTurn || record.state !== 'paused' || !pause || pause.cause === 'handoff') return;
    if (running > 0 || waiters.size > 0) return;
    endPause(record);
    this.#options.log(
      `pause from an earlier turn cleared; session=${sessionId} cause=${pause.cause}`,
    );
    this.#changed.emit();
  }

  /** Pauses the session if the user is using its page when the agent comes back from thinking. */
  #pauseInUse(record: ChromeSessionRecord): void {
    if (record.state !== 'idle' || performance.now() > record.usedAt + IN_USE_MS) return;
    record.state = 'running';
    this.pause(record.sessionId, 'user-input');
  }

  #armTimers(record: ChromeSessionRecord): void {
    this.#armIdle(record);
    this.#armQuiet(record);
  }

  #armIdle(record: ChromeSessionRecord): void {
    clearTimeout(record.idle);
    if (!this.#isKept(record)) return;
    record.idle = setTimeout(() => {
      if (record.running > 0 || ['paused', 'awaiting-confirm'].includes(record.state)) return;
      this.#forget(record);
      this.#notifyIfShown(record);
      this.#done.emit(record.sessionId);
    }, IDLE_MS).unref();
  }

  #armQuiet(record: ChromeSessionRecord): void {
    clearTimeout(record.quiet);
    if (record.running > 0 || !this.#isKept(record)) return;
    record.quiet = setTimeout(() => {
      if (record.running > 0 || record.state !== 'running') return;
      record.state = 'idle';
      record.current = record.aim = undefined;
      this.#options.log(`session idle; session=${record.sessionId}`);
      this.#notifyIfShown(record);
    }, QUIET_MS).unref();
  }

  /** Returns false if the turn of the call has ended. The call must not change the next turn. */
  #isKept(record: ChromeSessionRecord): boolean {
    return this.#sessions.get(record.sessionId) === record;
  }

  #forget(record: ChromeSessionRecord): void {
    clearTimeout(record.idle);
    clearTimeout(record.quiet);
    this.#sessions.delete(record.sessionId);
  }

  #notifyIfShown({ shown }: ChromeSessionRecord): void {
    if (shown) this.#changed.emit();
  }
}

/** Maps session states to the reason why the user's input does not pause the session. */
const IGNORED_IN: Readonly<Record<ChromeSessionState, string | undefined>> = {
  running: undefined,
  idle: 'idle',
  paused: 'already-paused',
  'awaiting-confirm': 'awaiting-confirm',
};

function isStopped(record: ChromeSessionRecord, { turn }: ChromeCaller): boolean {
  const { stopped } = record;
  if (!stopped) return false;
  if (turn === undefined || stopped.turn === null || stopped.turn === turn) return true;
  record.stopped = undefined;
  return false;
}

function endPause(record: ChromeSessionRecord): void {
  record.pause = undefined;
  record.state = record.confirm ? 'awaiting-confirm' : 'running';
}

function hide(record: ChromeSessionRecord): void {
  record.shown = false;
  record.state = 'running';
  record.pause = record.confirm = record.confirmResult = undefined;
}

function waitCancelled(): Error {
  return new ChromeWaitCancelled();
}

function wholeRect(rect: ChromeAim['rect']): ChromeAim['rect'] {
  if (!rect || !Object.values(rect).every(Number.isFinite)) return undefined;
  if (rect.width < 0 || rect.height < 0) return undefined;
  const { x, y, width, height } = rect;
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(width),
    height: Math.round(height),
  };
}
