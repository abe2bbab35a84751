/** Why a tool did nothing, or not all, in words for the model. */
export class ChromeToolError extends Error {
  override readonly name: string = 'ChromeToolError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}
