/** HTTP status for each error code. */
export const REFUSAL_STATUS = {
  'bad-request': 400,
  unauthorized: 401,
  'signed-out': 403,
  'not-found': 404,
  'encryption-unavailable': 503,
  unavailable: 503,
} as const;

export type RpcErrorCode = keyof typeof REFUSAL_STATUS;

/** Error that the bot receives instead of a result. */
export class FeishuBotRpcError extends Error {
  override readonly name = 'FeishuBotRpcError';
  readonly code: RpcErrorCode;

  constructor(code: RpcErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
