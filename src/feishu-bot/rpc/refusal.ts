export const REFUSAL_STATUS = {
  'bad-request': 400,
  unauthorized: 401,
  'signed-out': 403,
  'not-found': 404,
  'encryption-unavailable': 503,
  unavailable: 503,
} as const;

export type RefusalCode = keyof typeof REFUSAL_STATUS;

/** What the bot is answered in place of a result. */
export class FeishuBotRpcError extends Error {
  override readonly name = 'FeishuBotRpcError';
  readonly code: RefusalCode;

  constructor(code: RefusalCode, message: string) {
    super(message);
    this.code = code;
  }
}
