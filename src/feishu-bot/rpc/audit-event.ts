import { isOneOf, isText } from '../../common/records.ts';
import { isFeishuAppId, record, requireValid } from './validation.ts';

const FEISHU_AUDIT_CHAT_TYPES = ['p2p', 'group', 'topic'] as const;
const FEISHU_AUDIT_ACTIONS = [
  'message',
  'command',
  'approval',
  'question_answer',
  'bind',
  'group_enable',
  'group_disable',
  'bot_removed',
] as const;
const AUDIT_ID_MAX = 128;
const AUDIT_NAME_MAX = 256;
const FEISHU_AUDIT_DETAIL_MAX = 64;
const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** An event in one of the bot's chats, in the form that the app server expects. */
export interface FeishuAuditEvent {
  readonly event_id: string;
  /** Milliseconds since 1970. */
  readonly occurred_at: number;
  readonly platform: 'feishu';
  readonly bot_app_id: string;
  readonly chat_type: (typeof FEISHU_AUDIT_CHAT_TYPES)[number];
  readonly chat_id: string | null;
  readonly thread_id: string | null;
  readonly chat_name: string | null;
  readonly speaker_open_id: string | null;
  readonly speaker_name: string | null;
  readonly speaker_is_owner: boolean;
  readonly session_id: string | null;
  readonly action: (typeof FEISHU_AUDIT_ACTIONS)[number];
  readonly detail: string | null;
}

/** Throws an error that names the first invalid member. Unknown members are removed. */
export function parseAuditEvent(value: unknown): FeishuAuditEvent {
  const event = record(value);
  const required = {
    event_id: requireValid(event.event_id, isUuid, 'event_id must be a UUID'),
    occurred_at: requireValid(event.occurred_at, isTime, 'occurred_at must be epoch milliseconds'),
    platform: requireValid(event.platform, isFeishu, 'platform must be feishu'),
    bot_app_id: requireValid(event.bot_app_id, isFeishuAppId, 'bot_app_id is not a Feishu app id'),
    chat_type: requireValid(event.chat_type, isChatType, 'chat_type is not p2p, group or topic'),
    action: requireValid(event.action, isAction, 'action is not an audit action'),
    speaker_is_owner: requireValid(
      event.speaker_is_owner,
      (flag) => typeof flag === 'boolean',
      'speaker_is_owner must be a boolean',
    ),
  };
  const text = (name: keyof FeishuAuditEvent, maxLength: number) =>
    requireValid(
      event[name] ?? null,
      (member): member is string | null =>
        member === null || (isText(member) && member.length <= maxLength),
      `${name} must be a string of at most ${maxLength} characters`,
    );
  return {
    ...required,
    chat_id: text('chat_id', AUDIT_ID_MAX),
    thread_id: text('thread_id', AUDIT_ID_MAX),
    chat_name: text('chat_name', AUDIT_NAME_MAX),
    speaker_open_id: text('speaker_open_id', AUDIT_ID_MAX),
    speaker_name: text('speaker_name', AUDIT_NAME_MAX),
    session_id: text('session_id', AUDIT_ID_MAX),
    detail: text('detail', FEISHU_AUDIT_DETAIL_MAX),
  };
}

const isUuid = (value: unknown): value is string => isText(value) && UUID.test(value);
const isTime = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) > 0;
const isFeishu = (value: unknown): value is 'feishu' => value === 'feishu';
const isChatType = (value: unknown) => isOneOf(FEISHU_AUDIT_CHAT_TYPES, value);
const isAction = (value: unknown) => isOneOf(FEISHU_AUDIT_ACTIONS, value);
