import {
  isFiniteNumber,
  isOneOf,
  isRecord,
  isText,
  parseEach,
  parseSome,
} from '../common/records.ts';
import {
  CHROME_CONFIRM_ACTIONS,
  CHROME_CONFIRM_ANSWERS,
  type ChromeConfirmRequest,
  type ChromeConfirmResult,
} from './confirmation.ts';
import type { ChromeDeskPause } from './display.ts';

/** The state of questions and pauses, as a page receives it. The texts may be missing. */
export interface ShownConfirmState {
  readonly pending: readonly Shown<ChromeConfirmRequest, 'text'>[];
  readonly settled: readonly Shown<ChromeConfirmResult, 'title'>[];
  readonly paused: readonly ChromeDeskPause[];
}

type Shown<Item, Words extends keyof Item> = Omit<Item, Words> & Partial<Pick<Item, Words>>;

const MAX_TEXT_LENGTH = 2000;
/** Limit for texts that the agent writes. */
const MAX_REMARK_LENGTH = 300;

/** Parses the state of questions and pauses. Leaves out invalid entries. */
export function parseChromeConfirmState(
  value: unknown,
  isHandoffReason: (reason: unknown) => reason is string,
): ShownConfirmState {
  const { pending, settled, paused } = isRecord(value) ? value : {};
  return {
    pending: parseSome(pending, parseRequest),
    settled: parseSome(settled, parseResult),
    paused: parseSome(paused, (pause) => parsePause(pause, isHandoffReason)),
  };
}

function parseRequest(value: unknown): ShownConfirmState['pending'][number] | undefined {
  const common = parseCommon(value);
  if (!isRecord(value) || !common || !isFiniteNumber(value.expiresAt)) return undefined;
  const { tabId, expiresAt, chosenInChrome } = value;
  const reasons = parseEach(value.reasons, parseReason);
  const answers = parseSome(value.answers, (answer) =>
    isOneOf(CHROME_CONFIRM_ANSWERS, answer) ? answer : undefined,
  );
  if (!Number.isSafeInteger(tabId) || !reasons || answers.length === 0) return undefined;
  const input = textUpTo(value.input, MAX_TEXT_LENGTH);
  const impact = textUpTo(value.impact, MAX_REMARK_LENGTH);
  const text = parseText(value.text);
  return {
    ...common,
    tabId: Number(tabId),
    reasons,
    answers,
    expiresAt,
    ...(input !== undefined && { input }),
    ...(impact !== undefined && { impact }),
    ...(text && { text }),
    ...(isOneOf(answers, chosenInChrome) && { chosenInChrome }),
  };
}

function parseResult(value: unknown): ShownConfirmState['settled'][number] | undefined {
  const common = parseCommon(value);
  if (!isRecord(value) || !common || !isFiniteNumber(value.at)) return undefined;
  const { answer, at, via } = value;
  if (!isOneOf([...CHROME_CONFIRM_ANSWERS, 'expired'], answer)) return undefined;
  const title = textUpTo(value.title, 1000);
  return {
    ...common,
    answer,
    at,
    ...(isOneOf(['chrome', 'desk'], via) && { via }),
    ...(title !== undefined && { title }),
  };
}

/** Reads what a question and its result have in common. */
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
  if (!isOneOf(['high-risk', 'site'], kind) || !isOneOf(CHROME_CONFIRM_ACTIONS, action)) {
    return undefined;
  }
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
  const reasons = parseEach(value.reasons, (reason) => textUpTo(reason, 200));
  return title === undefined || !reasons ? undefined : { title, reasons };
}

function parsePause(
  value: unknown,
  isHandoffReason: (reason: unknown) => reason is string,
): ChromeDeskPause | undefined {
  if (!isRecord(value)) return undefined;
  const { cause, reason } = value;
  const sessionId = textUpTo(value.sessionId, 256);
  if (!sessionId || !isOneOf(['user-input', 'user', 'handoff'], cause)) return undefined;
  const tabId = Number.isSafeInteger(value.tabId) ? Number(value.tabId) : null;
  if (cause !== 'handoff') return { sessionId, tabId, cause };
  const details = textUpTo(value.details, MAX_REMARK_LENGTH);
  return {
    sessionId,
    tabId,
    cause,
    ...(isHandoffReason(reason) && { reason }),
    ...(details !== undefined && { details }),
  };
}

function textUpTo(value: unknown, longest: number): string | undefined {
  return isText(value) && value.length <= longest ? value : undefined;
}
