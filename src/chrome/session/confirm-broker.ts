import { randomUUID } from 'node:crypto';
import { errorClassOf } from '../../common/errors.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { isOneOf, isText } from '../../common/records.ts';
import { createSignal } from '../../common/signal.ts';
import {
  type ChromeConfirmAnswerResult,
  type ChromeConfirmEnd,
  type ChromeConfirmOutcome,
  type ChromeConfirmQuestion,
  type ChromeConfirmRequest,
  type ChromeConfirmResult,
  needsConfirmationInApp,
} from '../confirmation.ts';
import { chromeConfirmText } from './texts.ts';

/** Thrown when the caller cancels, or the user stops the agent, before a question was answered. */
export class ChromeConfirmWithdrawn extends Error {
  override readonly name = 'ChromeConfirmWithdrawn';
  readonly reason: unknown;

  constructor(reason: unknown) {
    super('the confirmation was withdrawn');
    this.reason = reason;
  }
}

const TIMEOUT_MS = 90_000;
const RESULT_MS = 20_000;
const MAX_RESULTS = 32;
/**
 * Time without a click after which the user has noticed that the app came to the front. Earlier
 * clicks were meant for the page in Chrome.
 */
const NOTICED_MS = 1000;

interface Open {
  request: ChromeConfirmRequest;
  /** Time of the latest click that was meant for Chrome. */
  clickedAt: number;
  readonly show: ((request: ChromeConfirmRequest) => void) | undefined;
  readonly settle: (answer: ChromeConfirmEnd['answer'], via?: 'chrome' | 'desk') => void;
}

/**
 * Asks the user in Chrome and in the app at the same time. The first answer counts, but some answers
 * only count in the app.
 */
export class ChromeConfirmBroker {
  readonly #locale: () => Language;
  readonly #log: Log;
  readonly #open = new Map<string, Open>();
  #results: readonly ChromeConfirmResult[] = [];
  readonly #changed = createSignal<[]>((error) => this.#listenerFailed(error));
  readonly #asked = createSignal<[request: ChromeConfirmRequest]>((error) =>
    this.#listenerFailed(error),
  );

  constructor(options: { readonly locale: () => Language; readonly log: Log }) {
    this.#locale = options.locale;
    this.#log = options.log;
  }

  readonly onChange = this.#changed.subscribe;
  readonly onAsk = this.#asked.subscribe;

  state(): {
    readonly pending: readonly ChromeConfirmRequest[];
    readonly settled: readonly ChromeConfirmResult[];
  } {
    this.#results = this.#results.filter(isListed);
    return {
      pending: [...this.#open.values()].map(({ request }) => request),
      settled: this.#results,
    };
  }

  /**
   * Resolves with the answer, or with "expired" after the timeout. Rejects with a
   * `ChromeConfirmWithdrawn` when the signal aborts. `show` is called before any listener hears of
   * the question, and again when the question has changed.
   */
  async ask(
    question: ChromeConfirmQuestion,
    signal: AbortSignal,
    show?: (request: ChromeConfirmRequest) => void,
  ): Promise<ChromeConfirmOutcome> {
    const id = question.id ?? randomUUID();
    const text = chromeConfirmText(question, this.#locale());
    const request = { ...question, id, expiresAt: Date.now() + TIMEOUT_MS, text };
    if (signal.aborted) throw new ChromeConfirmWithdrawn(signal.reason);

    const { promise, resolve, reject } = Promise.withResolvers<ChromeConfirmOutcome>();
    const about = `session=${question.sessionId} kind=${question.kind}`;
    const close = (words: string) => {
      clearTimeout(deadline);
      signal.removeEventListener('abort', withdraw);
      this.#open.delete(id);
      this.#log(words);
    };
    const settle: Open['settle'] = (answer, via) => {
      const end = { answer, ...(via && { via }) };
      this.#keep(request, end);
      close(`confirmation ended; ${about} answer=${answer}${via ? ` via=${via}` : ''}`);
      this.#changed.emit();
      resolve({ ...end, request });
    };
    const withdraw = () => {
      close(`confirmation withdrawn; ${about}`);
      this.#changed.emit();
      reject(new ChromeConfirmWithdrawn(signal.reason));
    };
    const deadline = setTimeout(() => settle('expired'), TIMEOUT_MS);
    signal.addEventListener('abort', withdraw);
    this.#open.set(id, { request, clickedAt: Number.NEGATIVE_INFINITY, show, settle });
    this.#log(`confirmation asked; ${about} action=${question.action}`);
    show?.(request);
    this.#changed.emit();
    this.#asked.emit(request);
    return promise;
  }

  /**
   * Answers a question. An answer from Chrome only counts for the session that it names. Returns
   * "confirm-in-app" if the user has to repeat it in the app.
   */
  answer(
    id: unknown,
    answer: unknown,
    via: 'chrome' | 'desk',
    sessionId?: string,
  ): ChromeConfirmAnswerResult | { readonly ok: false; readonly code: 'confirm-in-app' } {
    const open = isText(id) ? this.#open.get(id) : undefined;
    if (!open) {
      const ended = this.#results.some((result) => result.id === id);
      return { ok: false, code: ended ? 'answered' : 'unknown' };
    }
    const { request, settle } = open;
    if (sessionId !== undefined && sessionId !== request.sessionId) {
      return { ok: false, code: 'unknown' };
    }
    if (!isOneOf(request.answers, answer)) return { ok: false, code: 'invalid' };
    const now = performance.now();
    if (via === 'chrome' && needsConfirmationInApp(request, answer)) {
      open.clickedAt = now;
      open.request = { ...request, chosenInChrome: answer };
      this.#log(`confirmation continues in the app; session=${request.sessionId} answer=${answer}`);
      open.show?.(open.request);
      this.#changed.emit();
      return { ok: false, code: 'confirm-in-app' };
    }
    if (via === 'desk' && now - open.clickedAt < NOTICED_MS) {
      open.clickedAt = now;
      return { ok: false, code: 'invalid' };
    }
    settle(answer, via);
    return { ok: true };
  }

  dispose(): void {
    for (const { settle } of this.#open.values()) settle('expired');
  }

  /** Keeps only the latest result of each session. */
  #keep(request: ChromeConfirmRequest, end: Omit<ChromeConfirmEnd, 'id'>): void {
    const { id, kind, sessionId, action, host, target, text } = request;
    const result = { id, kind, sessionId, action, host, target, ...end, title: text.title };
    const others = this.#results.filter((each) => isListed(each) && each.sessionId !== sessionId);
    this.#results = [...others, { ...result, at: Date.now() }].slice(-MAX_RESULTS);
    setTimeout(() => this.#changed.emit(), RESULT_MS + 50).unref();
  }

  #listenerFailed(error: unknown): void {
    this.#log(`confirmation listener failed; error=${errorClassOf(error)}`);
  }
}

const isListed = ({ at }: ChromeConfirmResult) => Date.now() < at + RESULT_MS;
