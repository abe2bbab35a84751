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
  type PageKeyboard,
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

const LONGEST_TEXT = 20_000;
const LONGEST_KEY = 64;
const MASK = '••••••';
const ENTER: KeyPress = { key: 'Enter', modifiers: [], text: '\r' };

/** Types the text in place of everything that the element holds. An empty text clears the element. */
export const type: GuestAction = async (context, values, judged) => {
  const { host, tab, signal } = context;
  checkHost(tab, values);
  const { text } = values;
  const submits = values.submit === true;
  if (!isText(text) || text.length > LONGEST_TEXT) {
    throw badRequest(`text must be a string of at most ${LONGEST_TEXT} characters`);
  }
  if (submits) host.assertRendering(tab);
  const element = await elementToWrite(context, values, judged);
  const { password } = judged ?? (await inspectElementOf(context, element, undefined));
  if (password && text !== '') throw secretField();

  await replaceText(context, element, text, keyboardOf(context));
  const problem = text === '' ? undefined : await typingProblem(context, element, text);
  tab.blocked = undefined;
  if (submits) await press(context, element, ENTER);
  const page = submits ? await host.afterInput(tab, signal) : host.pageInfo(tab);
  const value = await readValue(context, element);
  return {
    ...(problem !== undefined && { note: `The text was typed, but ${problem}.` }),
    ...page,
    ...(value !== undefined && { value: password ? MASK : value }),
  };
};

export const pressKey: GuestAction = async (context, values, judged) => {
  const { host, tab, signal } = context;
  checkHost(tab, values);
  const key = keyArg(values);
  host.assertRendering(tab);
  const focused = judged ? judged.element : await focusedElement(context);
  if (focused) {
    const { password } = judged ?? (await inspectElementOf(context, focused, undefined));
    if (password) throw secretField();
  }
  tab.blocked = undefined;
  await press(context, focused, key);
  return host.afterInput(tab, signal);
};

export function keyArg({ key }: ActionArguments): KeyPress {
  const press = isText(key) && key.length <= LONGEST_KEY ? parseAgentKey(key) : undefined;
  if (press) return press;
  throw badRequest(
    'key must be a key name such as Enter, Tab, Escape, ArrowDown, a single character, or a combination such as Shift+Tab or Control+a.',
  );
}

function keyboardOf(context: ActionContext<GuestHost, GuestTab>): PageKeyboard {
  const { host, tab, signal } = context;
  return {
    insertText: (element, text) =>
      sendInputTo(
        context,
        element,
        undefined,
        bounded(host, (lastLook) => tab.guest.insertText(text, lastLook), signal),
      ),
    press: (element, key) => press(context, element, key),
  };
}

function press(
  context: ActionContext<GuestHost, GuestTab>,
  element: ResolvedElement | undefined,
  key: KeyPress,
): Promise<void> {
  const { host, tab, signal } = context;
  const send = bounded(host, (lastLook) => tab.guest.press(key, lastLook), signal);
  return element ? sendInputTo(context, element, key.key, send) : send(async () => {});
}

/**
 * Limits the time of an input, which waits until the user pauses typing. When the time is up, the input is
 * not sent any more.
 */
function bounded(
  host: GuestHost,
  send: (lastLook: CheckFocus) => Promise<void>,
  signal: AbortSignal,
): (lastLook: CheckFocus) => Promise<void> {
  return (lastLook) =>
    host.within((limited) => {
      const look = async () => {
        limited.throwIfAborted();
        await lastLook();
      };
      return send(look);
    }, signal);
}
