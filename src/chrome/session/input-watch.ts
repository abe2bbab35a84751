import type { Log } from '../../common/log.ts';
import type { ChromeDisplayEvent } from '../display.ts';

type UserInput = Extract<ChromeDisplayEvent, { kind: 'user-input' }>;

/** Chrome tells of the agent's input just as of the person's, and may be late with it. */
const GRACE_MS = 600;
/** A command that hangs must not hide the person for ever. */
const LONGEST_MS = 20_000;
const LOG_EVERY_MS = 1000;

/** Tells the agent's own input in Chrome's tabs from the person's. */
export class InputWatch {
  readonly #tabs = new Map<
    number,
    { readonly running: Set<{ startedAt: number }>; until: number }
  >();
  readonly #ignored = new Map<string, { readonly until: number; repeated: number }>();
  readonly #log: Log;

  constructor(log: Log) {
    this.#log = log;
  }

  /** Runs one command by which the agent presses or types. */
  async agentInput<Value>(tabId: number, run: () => Promise<Value>): Promise<Value> {
    const tab = this.#tabs.get(tabId) ?? { running: new Set(), until: 0 };
    this.#tabs.set(tabId, tab);
    const command = { startedAt: Date.now() };
    tab.running.add(command);
    try {
      return await run();
    } finally {
      tab.running.delete(command);
      tab.until = Date.now() + GRACE_MS;
    }
  }

  isAgentInput(tabId: number): boolean {
    const tab = this.#tabs.get(tabId);
    if (!tab) return false;
    const now = Date.now();
    if (now < tab.until) return true;
    if ([...tab.running].some(({ startedAt }) => now - startedAt < LONGEST_MS)) return true;
    if (tab.running.size === 0) this.#tabs.delete(tabId);
    return false;
  }

  /** Says why an input has not paused the agent; of many alike, only the first in a while. */
  noteIgnored({ tabId, input, hints = {} }: UserInput, reason: string, sessionId = '-'): void {
    const key = `${tabId}:${reason}`;
    const before = this.#ignored.get(key);
    const now = Date.now();
    if (before && now < before.until) {
      before.repeated += 1;
      return;
    }
    this.#ignored.set(key, { until: now + LOG_EVERY_MS, repeated: 0 });
    this.#log(
      `input ignored; reason=${reason} tab=${tabId} session=${sessionId} kind=${input}` +
        ` view=${hints.view ?? '-'} shown=${hints.shown ?? '-'}` +
        (before?.repeated ? ` repeated=${before.repeated}` : ''),
    );
  }

  forgetTab(tabId: number): void {
    this.#tabs.delete(tabId);
    for (const key of this.#ignored.keys()) {
      if (key.startsWith(`${tabId}:`)) this.#ignored.delete(key);
    }
  }

  forgetAll(): void {
    this.#tabs.clear();
    this.#ignored.clear();
  }
}
