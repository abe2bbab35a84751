import { isRecord, isText } from '../../common/records.ts';
import { FeishuBotRpcError } from './rpc-error.ts';

const FEISHU_APP_ID_PATTERN = /^cli_[A-Za-z0-9]{6,64}$/;

/** Returns the value, or throws an error with this message for the bot. */
export function requireValid<Value>(
  value: unknown,
  isValid: (value: unknown) => value is Value,
  message: string,
): Value {
  if (isValid(value)) return value;
  throw new FeishuBotRpcError('bad-request', message);
}

export function record(value: unknown): Readonly<Record<string, unknown>> {
  return requireValid(value, isRecord, 'the request body must be a JSON object');
}

export function isFeishuAppId(value: unknown): value is string {
  return isText(value) && FEISHU_APP_ID_PATTERN.test(value);
}
