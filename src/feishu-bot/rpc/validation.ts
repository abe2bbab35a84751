import { isRecord, isText } from '../../common/records.ts';
import { FeishuBotRpcError } from './refusal.ts';

const FEISHU_APP_ID_PATTERN = /^cli_[A-Za-z0-9]{6,64}$/;

/** The value, when it is what it should be; else the bot is told what it should be. */
export function requireValid<Value>(
  value: unknown,
  is: (value: unknown) => value is Value,
  problem: string,
): Value {
  if (is(value)) return value;
  throw new FeishuBotRpcError('bad-request', problem);
}

export function record(value: unknown): Readonly<Record<string, unknown>> {
  return requireValid(value, isRecord, 'the request body must be a JSON object');
}

export function isFeishuAppId(value: unknown): value is string {
  return isText(value) && FEISHU_APP_ID_PATTERN.test(value);
}
