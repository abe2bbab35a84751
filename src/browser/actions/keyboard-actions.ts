import type { KeyPress } from '../../common/keys.ts';
import { isText } from '../../common/records.ts';
import {
  type ActionArguments,
  type ActionContext,
  badRequest,
  type CheckFocus,
  elementToWrite,
  focusedElement,
  inspectElementOf,
  parseAgentKey,
  type ResolvedElement,
  readValue,
  replaceText,
  secretField,
  sendInputTo,
  typingProblem,
} from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction, GuestHost, GuestTab } from './guest-host.ts';

const MAX_TEXT_LENGTH = 20_000;
const MAX_KEY_LENGTH = 64;
const MASK = '••••••';
const ENTER: KeyPress = { key: 'Enter', modifiers: [], text: '\r' };

/** Replaces the content of an element with a text. An empty text clears the element. */
export const type: GuestAction = async (context, args, checkedTarget) => {
  const { host, tab, signal } = context;
  checkHost(tab, args);
  const { text } = args;
  const submits = args.submit === true;
  if (!isText(text) || text.length > MAX_TEXT_LENGTH) {
    throw badRequest(`text must be a string of at most ${MAX_TEXT_LENGTH} characters`);
  }
  if (submits) host.assertRendering(tab);
  const element = await elementToWrite(context, args, checkedTarget);
  const { password } = checkedTarget ?? (await inspectElementOf(context, element, undefined));
  if (password && text !== '') throw secretField();

  await replaceText(context, element, text, (key) => pressOn(context, element, key));
  const problem = text === '' ? undefined : await typingProblem(context, element, text);
  tab.blocked = undefined;
  if (submits) await pressOn(context, element, ENTER);
  const page = submits ? await host.afterInput(tab, signal) : host.pageInfo(tab);
  const value = await readValue(context, element);
  return {
    ...(problem !== undefined && { note: `The text was typed, but ${problem}.` }),
    ...page,
    ...(value !== undefined && { value: password ? MASK : value }),
  };
};

export const pressKey: GuestAction = async (context, args, checkedTarget) => {
  const { host, tab, signal } = context;
  checkHost(tab, args);
  const key = keyArg(args);
  host.assertRendering(tab);
  const focused = checkedTarget ? checkedTarget.element : await focusedElement(context);
  if (focused) {
    const { password } = checkedTarget ?? (await inspectElementOf(context, focused, undefined));
    if (password) throw secretField();
  }
  tab.blocked = undefined;
  await pressOn(context, focused, key);
  return host.afterInput(tab, signal);
};

export function keyArg({ key }: ActionArguments): KeyPress {
  const press = isText(key) && key.length <= MAX_KEY_LENGTH ? parseAgentKey(key) : undefined;
  if (press) return press;
  throw badRequest(
    'key must be a key name such as Enter, Tab, Escape, ArrowDown, a single character, or a combination such as Shift+Tab or Control+a.',
  );
}

function pressOn(
  context: ActionContext<GuestHost, GuestTab>,
  element: ResolvedElement | undefined,
  key: KeyPress,
): Promise<void> {
  const { host, tab, signal } = context;
  const send = (lastCheck?: CheckFocus) =>
    host.within((deadline) => tab.guest.press(key, lastCheck, deadline), signal);
  return element ? sendInputTo(context, element, key.key, send) : send();
}
