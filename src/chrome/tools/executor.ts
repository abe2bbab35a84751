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

/** Of one call, without what the person takes from it by a pause. */
const CALL_TIMEOUT_MS = 140_000;
const MAX_OUTCOME_TITLE = 160;

/** Runs what the agent asks for in the person's Chrome: of each conversation one call after the other. */
export class ChromeExecutor {
  readonly #options: ChromeExecutorOptions;

  constructor(options: ChromeExecutorOptions) {
    this.#options = options;
  }

  /** Answers what `renderChromeTool` words. Rejects with a code and a text for the agent. */
  run(
    tool: ChromeToolName,
    values: Arguments,
    caller: ChromeCaller,
    signal: AbortSignal,
  ): Promise<object> {
    const group = this.#options.groups.groupOf(caller.sessionId);
    return group.inTurn(() => this.#runNow(group, tool, values, caller, signal));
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
      // A person takes as long as they need.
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

    /** Whatever it broke off with, the reason is why it had to. */
    function failureOf(error: unknown): unknown {
      if (operation?.stopped) return operation.stopError;
      return deadline.signal.aborted && !signal.aborted ? deadline.signal.reason : error;
    }
  }

  /** What has come of the call, or has happened meanwhile, beside what the agent has asked for. */
  #notesOf(group: ChromeSessionGroup): { readonly notes?: readonly string[] } {
    const tab = group.tabs.get(group.current ?? -1);
    const ofPage = tab ? this.#options.access.takeNotes(tab) : [];
    const notes = [...ofPage, ...group.notes.splice(0)];
    return notes.length > 0 ? { notes } : {};
  }

  /** Of this moment: it may have changed while the person had the page. */
  #link(): ChromeConnection {
    const { bridge } = this.#options;
    const link = bridge.current();
    if (link && !link.closed) return link;
    throw chromeUnavailable(unavailableReasonOf(bridge.status()));
  }

  /** Shows the person a tab of the conversation's, when it can. */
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
