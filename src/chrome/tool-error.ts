import { AgentBrowserError } from '../page-automation/index.ts';

/** Why a tool did nothing, or not all, in words for the model. */
export class ChromeToolError extends Error {
  override readonly name: string = 'ChromeToolError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** The code of a failure whose words are for the model, be it of Chrome or of any browser. */
export function toolErrorCode(error: unknown): string | undefined {
  const isForModel = error instanceof ChromeToolError || error instanceof AgentBrowserError;
  return isForModel ? error.code : undefined;
}
