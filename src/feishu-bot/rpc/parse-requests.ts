import { isCount, isText } from '../../common/records.ts';
import { type FeishuAuditEvent, parseAuditEvent } from './audit-event.ts';
import { isFeishuAppId, record, requireValid } from './validation.ts';

/** Printable ASCII characters without spaces. */
const FEISHU_APP_SECRET_PATTERN = /^[!-~]{8,256}$/;
const FEISHU_AUDIT_MAX_EVENTS_PER_CALL = 20;

/** Returns the version of the sign-in state that the bot knows. Undefined at its first request. */
export function parseSessionWait(body: unknown): number | undefined {
  const { since } = record(body);
  return since === undefined
    ? undefined
    : requireValid(since, isCount, 'since must be a non-negative integer');
}

export function appIdOf(body: unknown): string {
  return requireValid(record(body).appId, isFeishuAppId, 'appId is not a Feishu app id');
}

export function parseCredentialWrite(body: unknown) {
  const appId = appIdOf(body);
  const { appSecret } = record(body);
  return {
    appId,
    appSecret: requireValid(appSecret, isFeishuAppSecret, 'appSecret is not a Feishu App Secret'),
  };
}

export function parseAuditUpload(body: unknown): readonly FeishuAuditEvent[] {
  const maxEvents = FEISHU_AUDIT_MAX_EVENTS_PER_CALL;
  const isEventList = (events: unknown): events is readonly unknown[] =>
    Array.isArray(events) && events.length >= 1 && events.length <= maxEvents;
  const message = `events must be an array of 1 to ${maxEvents} audit events`;
  return requireValid(record(body).events, isEventList, message).map(parseAuditEvent);
}

function isFeishuAppSecret(value: unknown): value is string {
  return isText(value) && FEISHU_APP_SECRET_PATTERN.test(value);
}
