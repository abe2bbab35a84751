import { AgentBrowserError } from '../page-automation/index.ts';

/** An error of a tool, worded for the agent. */
export class ChromeToolError extends Error {
  override readonly name: string = 'ChromeToolError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** Returns the code of an error that is worded for the agent. */
export function toolErrorCode(error: unknown): string | undefined {
  const isForModel = error instanceof ChromeToolError || error instanceof AgentBrowserError;
  return isForModel ? error.code : undefined;
}
