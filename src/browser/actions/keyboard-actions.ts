import type { KeyPress } from '../../common/keys.ts';
import { isText } from '../../common/records.ts';
import {
  type ActionArguments,
  type ActionContext,
  badRequest,
  type CheckFocus,
  COMMAND_KEY,
  callOn,
  clip,
  DELETE_KEY,
  elementToWrite,
  focusedElement,
  inspectElementOf,
  pageFunction,
  parseAgentKey,
  type ResolvedElement,
  secretField,
  sendInputTo,
  startTyping,
} from '../../page-automation/index.ts';
import { checkHost } from './check-host.ts';
import type { GuestAction, GuestHost, GuestTab } from './guest-host.ts';

const READ_VALUE = pageFunction(new URL('page/read-value.ts', import.meta.url));

const LONGEST_TEXT = 20_000;
const LONGEST_KEY = 64;
const MASK = '••••••';
const ENTER: KeyPress = { key: 'Enter', modifiers: [], text: '\r' };
const SELECT_ALL: KeyPress = { key: 'a', modifiers: [COMMAND_KEY], text: undefined };

/** Puts the text in the place of all that the element holds. An empty one clears it. */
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
  const { password, field } = judged ?? (await inspectElementOf(context, element, undefined));
  if (password && text !== '') throw secretField();

  const { ref, objectId } = element;
  const started = await startTyping(context, element, field, text);
  if (started === 'unselected') await press(context, element, SELECT_ALL);
  if (started !== 'done' && text === '') {
    // An editor that keeps a text of its own learns of a key, not of what a script does to the page.
    await press(context, element, DELETE_KEY);
  } else if (started !== 'done') {
    const insert = bounded(host, (lastLook) => tab.guest.insertText(text, lastLook), signal);
    await sendInputTo(context, element, undefined, insert);
  }
  tab.blocked = undefined;
  if (submits) await press(context, element, ENTER);
  const page = submits ? await host.afterInput(tab, signal) : host.pageInfo(tab);
  const value = await callOn(context, ref, objectId, READ_VALUE, []).catch(() => {
    // The text may have led to another page by now.
    signal.throwIfAborted();
    return undefined;
  });
  return { ...page, ...(isText(value) && { value: password ? MASK : clip(value) }) };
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

function press(
  context: ActionContext<GuestHost, GuestTab>,
  element: ResolvedElement | undefined,
  key: KeyPress,
): Promise<void> {
  const { host, tab, signal } = context;
  const send = bounded(host, (lastLook) => tab.guest.press(key, lastLook), signal);
  return element ? sendInputTo(context, element, key.key, send) : send(async () => {});
}

/** What still waits for a person's pause when the time is up is not sent any more. */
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
