import { errorClassOf } from '../../common/errors.ts';
import { isRecord, isText } from '../../common/records.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import type { ChromeCaller } from '../caller.ts';
import type { ChromeConnection } from '../connection.ts';
import type { ChromeOperation, ChromeStepOutcome } from '../display.ts';
import type { ChromeBridge } from '../link/bridge.ts';
import { displayStep } from '../session/display-step.ts';
import { chromeUnavailable, unavailableReasonOf } from '../tabs/tab-errors.ts';
import type { ChromeSessionGroup } from '../tabs/tab-groups.ts';
import { ChromeToolError, toolErrorCode } from '../tool-error.ts';
import { TOOL_IMPLEMENTATIONS, type ToolCallServices } from './tool-implementations.ts';
import type { ChromeToolName } from './tool-set.ts';

export interface ChromeExecutorOptions extends ToolCallServices {
  readonly bridge: Pick<ChromeBridge, 'current' | 'status'>;
  readonly log: AgentBrowserLog;
}

type Arguments = Readonly<Record<string, unknown>>;

/** Timeout for one call. The time of a pause does not count. */
const CALL_TIMEOUT_MS = 140_000;
const MAX_OUTCOME_TITLE = 160;

/**
 * Runs the agent's tool calls in the user's Chrome. The calls of a session run one after another.
 */
export class ChromeExecutor {
  readonly #options: ChromeExecutorOptions;

  constructor(options: ChromeExecutorOptions) {
    this.#options = options;
  }

  /**
   * Resolves with a result for `renderChromeTool`. Rejects with an error that is worded for the
   * agent.
   */
  run(
    tool: ChromeToolName,
    values: Arguments,
    caller: ChromeCaller,
    signal: AbortSignal,
  ): Promise<object> {
    const group = this.#options.groups.groupOf(caller.sessionId);
    return group.enqueue(() => this.#runNow(group, tool, values, caller, signal));
  }

  async #runNow(
    group: ChromeSessionGroup,
    tool: ChromeToolName,
    values: Arguments,
    caller: ChromeCaller,
    signal: AbortSignal,
  ): Promise<object> {
    if (signal.aborted) throw new Error('the browser request was cancelled');
    const { operations, log } = this.#options;
    const deadline = new AbortController();
    let timer: NodeJS.Timeout | undefined;
    let operation: ChromeOperation | undefined;
    try {
      this.#link();
      operation = await operations.begin(caller, displayStep(tool, values), signal);
      group.operation = operation;
      if (group.current !== undefined) operation.focus(group.current);
      // The user may take as long as they need.
      if (tool !== 'request_handoff') {
        timer = setTimeout(() => deadline.abort(timedOut()), CALL_TIMEOUT_MS);
      }
      const visit = {
        group,
        caller,
        link: () => this.#link(),
        signal: AbortSignal.any([operation.signal, deadline.signal]),
      };
      const result = await TOOL_IMPLEMENTATIONS[tool](this.#options, visit, values);
      operation.end(outcomeOf(tool, result));
      return { ...result, ...this.#notesOf(group) };
    } catch (error) {
      const failure = failureOf(error);
      const code = toolErrorCode(failure);
      operation?.end({ ok: false, code: code ?? 'failed' });
      if (code) log(`${tool} failed; session=${caller.sessionId} code=${code}`);
      throw failure;
    } finally {
      clearTimeout(timer);
      if (group.operation === operation) group.operation = undefined;
    }

    /** Returns the stop or the timeout if that has caused the error. */
    function failureOf(error: unknown): unknown {
      if (operation?.stopped) return operation.stopError;
      return deadline.signal.aborted && !signal.aborted ? deadline.signal.reason : error;
    }
  }

  /**
   * Returns what the call has caused, or what has happened meanwhile, beyond the result itself.
   */
  #notesOf(group: ChromeSessionGroup): { readonly notes?: readonly string[] } {
    const tab = group.tabs.get(group.current ?? -1);
    const ofPage = tab ? this.#options.access.takeNotes(tab) : [];
    const notes = [...ofPage, ...group.notes.splice(0)];
    return notes.length > 0 ? { notes } : {};
  }

  /** Returns the current connection. It may have changed during a pause. */
  #link(): ChromeConnection {
    const { bridge } = this.#options;
    const link = bridge.current();
    if (link && !link.closed) return link;
    throw chromeUnavailable(unavailableReasonOf(bridge.status()));
  }

  /** Brings a session's tab to the front. Returns false if that is not possible. */
  async bringForward(sessionId: string, tabId: number): Promise<boolean> {
    const { bridge, groups, access, log } = this.#options;
    const link = bridge.current();
    const tab = groups.tabsOf(sessionId).find((each) => each.tabId === tabId);
    if (!link || tab?.link !== link) return false;
    try {
      await access.request(link, 'tabs.focus', { tabId });
      return true;
    } catch (error) {
      const where = `session=${sessionId} tab=${tabId}`;
      log(`could not bring the paused tab forward; ${where}`, errorClassOf(error));
      return false;
    }
  }
}

function outcomeOf(tool: ChromeToolName, result: object): ChromeStepOutcome {
  const opens = tool === 'navigate' || tool === 'tabs_create';
  const title = opens && isRecord(result) && isText(result.title) ? result.title : '';
  return { ok: true, ...(title && { title: title.slice(0, MAX_OUTCOME_TITLE) }) };
}

function timedOut(): ChromeToolError {
  return new ChromeToolError(
    'timeout',
    'the Chrome tool did not finish in time; check the page with read_page before trying again.',
  );
}
