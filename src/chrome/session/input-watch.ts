import type { Log } from '../../common/log.ts';
import type { ChromeDisplayEvent } from '../display.ts';

type UserInput = Extract<ChromeDisplayEvent, { kind: 'user-input' }>;

/** Distinguishes the agent's own input in Chrome's tabs from the user's. */
export interface InputWatch {
  /** Runs a command that clicks or types for the agent. */
  agentInput<Value>(tabId: number, run: () => Promise<Value>): Promise<Value>;
  isAgentInput(tabId: number): boolean;
  /** Logs why an input of the user did not pause the agent. Repeated lines are throttled. */
  logIgnoredInput(event: UserInput, reason: string, sessionId?: string): void;
  forgetTab(tabId: number): void;
  forgetAll(): void;
}

/**
 * Time after a command in which input still counts as the agent's, because Chrome may report it
 * late.
 */
const GRACE_MS = 600;
/** Time after which a running command no longer hides the user's input, in case it hangs. */
const MAX_COMMAND_MS = 20_000;
const LOG_EVERY_MS = 1000;

export function createInputWatch(log: Log): InputWatch {
  const tabs = new Map<number, { readonly running: Set<{ startedAt: number }>; until: number }>();
  const ignored = new Map<string, { readonly until: number; repeated: number }>();

  return Object.freeze<InputWatch>({
    async agentInput(tabId, run) {
      const tab = tabs.get(tabId) ?? { running: new Set(), until: 0 };
      tabs.set(tabId, tab);
      const command = { startedAt: performance.now() };
      tab.running.add(command);
      try {
        return await run();
      } finally {
        tab.running.delete(command);
        tab.until = performance.now() + GRACE_MS;
      }
    },
    isAgentInput(tabId) {
      const tab = tabs.get(tabId);
      if (!tab) return false;
      const now = performance.now();
      if (now < tab.until) return true;
      if ([...tab.running].some(({ startedAt }) => now - startedAt < MAX_COMMAND_MS)) return true;
      if (tab.running.size === 0) tabs.delete(tabId);
      return false;
    },
    logIgnoredInput({ tabId, input, hints = {} }, reason, sessionId = '-') {
      const key = `${tabId}:${reason}`;
      const before = ignored.get(key);
      const now = performance.now();
      if (before && now < before.until) {
        before.repeated += 1;
        return;
      }
      ignored.set(key, { until: now + LOG_EVERY_MS, repeated: 0 });
      log(
        `input ignored; reason=${reason} tab=${tabId} session=${sessionId} kind=${input}` +
          ` view=${hints.view ?? '-'} shown=${hints.shown ?? '-'}` +
          (before?.repeated ? ` repeated=${before.repeated}` : ''),
      );
    },
    forgetTab(tabId) {
      tabs.delete(tabId);
      for (const key of ignored.keys()) {
        if (key.startsWith(`${tabId}:`)) ignored.delete(key);
      }
    },
    forgetAll() {
      tabs.clear();
      ignored.clear();
    },
  });
}
