import { errorClassOf } from '../../common/errors.ts';
import type { ToolCallHandler } from '../../harness/index.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import { parseChromeCaller } from '../caller.ts';
import type { ChromeExecutor } from './executor.ts';
import { chromeToolFailure, renderChromeTool, toToolResult } from './tool-results.ts';
import { isChromeToolName } from './tool-set.ts';

export interface ChromeToolHandlerOptions {
  readonly executor: Pick<ChromeExecutor, 'run'>;
  /**
   * Resolves with true if the agent may use Chrome now. The harness can still list tools that it
   * may no longer use.
   */
  readonly isChosen: () => Promise<boolean>;
  readonly log: AgentBrowserLog;
}

/** Handles the agent's tool calls. It never rejects: errors are returned as text for the agent. */
export function createChromeToolHandler(options: ChromeToolHandlerOptions): ToolCallHandler {
  const { executor, isChosen, log } = options;
  const refused = (text: string) => toToolResult(text, { isError: true });

  return async (name, values, { meta, signal }) => {
    if (!isChromeToolName(name)) return refused(`Unknown Chrome tool ${name}.`);
    const caller = parseChromeCaller(meta);
    if (!caller) {
      return refused(
        'Error (unavailable): this Chrome tool call did not say which Orvane AI session it belongs to, so nothing was done. The 浏览器操作 plugin must be on; tell the user.',
      );
    }
    if (caller.automation) {
      return refused(
        'Error (builtin-browser-only): scheduled tasks always use the built-in browser, not Chrome. Use the browser_* tools.',
      );
    }
    if (!(await isChosen())) {
      return refused(
        'Error (chrome-not-selected): browser use in Chrome is off now (the user chose the built-in browser, or switched the 浏览器操作 plugin off). Nothing was done in Chrome.',
      );
    }
    try {
      const result = await executor.run(name, values, caller, signal);
      return toToolResult(renderChromeTool(name, result), { image: Object(result).image });
    } catch (error) {
      const text = chromeToolFailure(error, signal.aborted);
      if (text !== undefined) return refused(text);
      log(`${name} failed unexpectedly`, errorClassOf(error));
      return refused('Error (unavailable): Orvane AI could not run the Chrome tool; try again.');
    }
  };
}
