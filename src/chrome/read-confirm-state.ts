import { isFiniteNumber, isOneOf, isRecord, isText } from '../common/records.ts';
import type { ChromeConfirmState } from './channels.ts';
import type { ChromeConfirmAnswer, ChromeConfirmRequest } from './confirmation.ts';

const ACTIONS = ['click', 'type', 'press_key', 'select_option', 'file_upload', 'read'] as const;
const ANSWERS = ['allow-once', 'trust-site', 'deny'] as const;
const LONGEST_TEXT = 2000;
/** In the agent's own words. */
const LONGEST_REMARK = 300;

type Item<Name extends keyof ChromeConfirmState> = ChromeConfirmState[Name][number];

/** What a page may show of it. What makes no sense is left out. */
export function parseChromeConfirmState(
  value: unknown,
  isHandoffReason: (reason: unknown) => reason is string,
): ChromeConfirmState {
  const { pending, settled, paused } = isRecord(value) ? value : {};
  return {
    pending: listOf(pending, Number.POSITIVE_INFINITY, parseRequest),
    settled: listOf(settled, Number.POSITIVE_INFINITY, parseResult),
    paused: listOf(paused, Number.POSITIVE_INFINITY, (pause) => parsePause(pause, isHandoffReason)),
  };
}

function parseRequest(value: unknown): Item<'pending'> | undefined {
  const common = parseCommon(value);
  if (!isRecord(value) || !common || !isFiniteNumber(value.expiresAt)) return undefined;
  const { tabId, expiresAt } = value;
  const reasons = wholeListOf(value.reasons, parseReason);
  const answers = listOf(value.answers, ANSWERS.length, (answer) =>
    isOneOf<ChromeConfirmAnswer>(ANSWERS, answer) ? answer : undefined,
  );
  if (!Number.isSafeInteger(tabId) || !reasons || answers.length === 0) return undefined;
  const input = textUpTo(value.input, LONGEST_TEXT);
  const impact = textUpTo(value.impact, LONGEST_REMARK);
  const text = parseText(value.text) ?? { title: '', reasons: [] };
  return {
    ...common,
    tabId: Number(tabId),
    reasons,
    answers,
    expiresAt,
    ...(input !== undefined && { input }),
    ...(impact !== undefined && { impact }),
    text,
  };
}

function parseResult(value: unknown): Item<'settled'> | undefined {
  const common = parseCommon(value);
  if (!isRecord(value) || !common || !isFiniteNumber(value.at)) return undefined;
  const { answer, at, via } = value;
  if (!isOneOf([...ANSWERS, 'expired'], answer)) return undefined;
  const title = textUpTo(value.title, 1000) ?? '';
  return { ...common, answer, at, ...(isOneOf(['chrome', 'desk'], via) && { via }), title };
}

/** Of a question and of how one has ended. */
function parseCommon(value: unknown) {
  if (!isRecord(value) || !isRecord(value.target)) return undefined;
  const { kind, action, target } = value;
  const id = textUpTo(value.id, 128);
  const sessionId = textUpTo(value.sessionId, 256);
  const host = textUpTo(value.host, 300);
  const role = textUpTo(target.role, 200);
  const name = textUpTo(target.name, 400);
  const ref = textUpTo(target.ref, 64);
  if (!id || !sessionId || host === undefined || role === undefined || name === undefined) {
    return undefined;
  }
  if (!isOneOf(['high-risk', 'site'], kind) || !isOneOf(ACTIONS, action)) return undefined;
  const shown = { role, name, ...(ref !== undefined && { ref }) };
  return { id, kind, sessionId, action, host, target: shown };
}

function parseReason(value: unknown): ChromeConfirmRequest['reasons'][number] | undefined {
  const { kind, keyword } = isRecord(value) ? value : {};
  if (isOneOf(['form-submit', 'declared'], kind)) return { kind };
  const word = textUpTo(keyword, 64);
  return kind === 'keyword' && word !== undefined ? { kind, keyword: word } : undefined;
}

function parseText(value: unknown): ChromeConfirmRequest['text'] | undefined {
  if (!isRecord(value)) return undefined;
  const title = textUpTo(value.title, 1000);
  const reasons = wholeListOf(value.reasons, (reason) => textUpTo(reason, 200));
  return title === undefined || !reasons ? undefined : { title, reasons };
}

function parsePause(
  value: unknown,
  isHandoffReason: (reason: unknown) => reason is string,
): Item<'paused'> | undefined {
  if (!isRecord(value)) return undefined;
  const { cause, reason } = value;
  const sessionId = textUpTo(value.sessionId, 256);
  if (!sessionId || !isOneOf(['user-input', 'user', 'handoff'], cause)) return undefined;
  const tabId = Number.isSafeInteger(value.tabId) ? Number(value.tabId) : null;
  if (cause !== 'handoff') return { sessionId, tabId, cause };
  const details = textUpTo(value.details, LONGEST_REMARK);
  return {
    sessionId,
    tabId,
    cause,
    ...(isHandoffReason(reason) && { reason }),
    ...(details !== undefined && { details }),
  };
}

export function textUpTo(value: unknown, longest: number): string | undefined {
  return isText(value) && value.length <= longest ? value : undefined;
}

/** Of the first so many those that make sense. */
export function listOf<Item>(
  value: unknown,
  most: number,
  parse: (entry: unknown) => Item | undefined,
): readonly Item[] {
  if (!Array.isArray(value)) return [];
  return value
    .slice(0, most)
    .map(parse)
    .filter((item) => item !== undefined);
}

/** Nothing when one of it makes no sense. */
function wholeListOf<Item>(
  value: unknown,
  parse: (entry: unknown) => Item | undefined,
): readonly Item[] | undefined {
  const list = listOf(value, Number.POSITIVE_INFINITY, parse);
  return Array.isArray(value) && list.length === value.length ? list : undefined;
}
