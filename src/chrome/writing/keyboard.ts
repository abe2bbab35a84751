import { describeKey, type KeyPress, lastKeyOf } from '../../common/keys.ts';
import { isCount, isText } from '../../common/records.ts';
import {
  type ActionContext,
  assertFocusTakesText,
  badRequest,
  DELETE_KEY,
  evaluate,
  type FileDialog,
  pageFunction,
  type ResolvedElement,
  sendCommand,
  sendInputTo,
  typingProblem,
  type WriteTarget,
} from '../../page-automation/index.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import { ChromeToolError } from '../tool-error.ts';
import { parseKeySequence } from './input-arguments.ts';
import type { ChromeWriteContext } from './write-gate.ts';
import {
  afterFileDialog,
  type ChromeWriterServices,
  type ComputerWrite,
  runPageInput,
  toDisplayInput,
  toWriteResult,
} from './writer-services.ts';

const SELECTED_TEXT = pageFunction(new URL('page/selected-text.ts', import.meta.url));
const MAX_TEXT_LENGTH = 20_000;
const MAX_REPEAT = 100;
/** Editing commands for keys that do nothing on a Mac without them. */
const MAC_COMMANDS: Readonly<Record<string, string>> = {
  a: 'selectAll',
  z: 'undo',
};

/** Creates the keyboard actions, by the agent's names for them. */
export function createKeyboard({ host, authorize, clipboards }: ChromeWriterServices) {
  /**
   * Copies the selection to the agent's clipboard. Returns false if nothing is selected, because
   * the key may then have another meaning in the page.
   */
  async function copy(write: ChromeWriteContext): Promise<boolean> {
    const text = String(await evaluate(write, SELECTED_TEXT, []));
    if (text !== '') clipboards.of(write.tab.sessionId).copy(text);
    return text !== '';
  }

  const type: ComputerWrite = async (write, { text }) => {
    const { tab } = write;
    if (!isText(text) || text === '' || text.length > MAX_TEXT_LENGTH) {
      throw badRequest(
        `text must be 1 to ${MAX_TEXT_LENGTH} characters to type at the focused element`,
      );
    }
    const input = toDisplayInput(text);
    const target = await authorize(write, { action: 'type', input, refusePassword: true });
    const element = await typeAtFocus(write, target, text);
    const typed = `Typed ${[...text].length} character(s) at the focused element`;
    const problem = await typingProblem(write, element, text);
    return toWriteResult(tab, problem === undefined ? typed : `${typed}, but ${problem}`);
  };

  const key: ComputerWrite = async (write, { text, repeat = 1 }) => {
    const { tab, signal } = write;
    const keys = parseKeySequence(text);
    if (!isCount(repeat) || repeat < 1 || repeat * keys.length > MAX_REPEAT) {
      throw badRequest(`repeat must be a whole number; at most ${MAX_REPEAT} key presses per call`);
    }
    let dialog: FileDialog | undefined;
    for (const { name, press } of Array.from({ length: repeat }, () => keys).flat()) {
      // Authorize each key separately, because the previous key may have changed the page.
      const step = { action: 'press_key', key: name, input: name, refusePassword: true } as const;
      const target = await authorize(write, step);
      const use = clipboardUseOf(press);
      if (use === 'paste') {
        const copied = clipboards.of(tab.sessionId).text;
        if (copied === '') throw usersClipboard();
        await typeAtFocus(write, target, copied);
        continue;
      }
      const hasCopied = use !== undefined && (await copy(write));
      if (hasCopied && use === 'copy') continue;
      const sent = hasCopied ? DELETE_KEY : press;
      const input = () => pressKey(write, target ?? {}, sent);
      const isLikeClick = press.key === 'Enter' || press.key === ' ';
      if (isLikeClick) dialog = await runPageInput(write, input);
      else await host.withoutOverlay(tab, signal, input);
    }
    await host.settle(tab, signal);
    const words = keys.map(({ name }) => name).join(' ');
    const times = repeat > 1 ? ` ×${repeat}` : '';
    return toWriteResult(tab, `Pressed ${words}${times}${afterFileDialog(dialog)}`);
  };

  return { type, key };
}

/** Types the text into the element that had the focus when the write was authorized, and returns it. */
async function typeAtFocus(
  write: ChromeWriteContext,
  target: WriteTarget | undefined,
  text: string,
): Promise<ResolvedElement> {
  const element = await assertFocusTakesText(write, target?.element);
  const key = lastKeyOf(text);
  const insert = async () => {
    await sendCommand(write, 'Input.insertText', { text });
    if (key === undefined) return;
    // Many pages react to text only when a key is released.
    const release = describeKey(key, []);
    await sendCommand(write, 'Input.dispatchKeyEvent', { type: 'keyUp', ...release });
  };
  const send = () => sendInputTo(write, element, undefined, insert);
  await write.host.withoutOverlay(write.tab, write.signal, send);
  return element;
}

/** Presses a key in the element while the extension's overlay is hidden. */
export const pressInPage = (write: ChromeWriteContext, element: ResolvedElement, key: KeyPress) =>
  write.host.withoutOverlay(write.tab, write.signal, () => pressKey(write, { element }, key));

const CLIPBOARD_KEYS: Readonly<Record<string, 'copy' | 'cut' | 'paste'>> = {
  'command c': 'copy',
  'command x': 'cut',
  'command v': 'paste',
  'command insert': 'copy',
  'shift delete': 'cut',
  'shift insert': 'paste',
};

function clipboardUseOf({ key, modifiers }: KeyPress) {
  const isCommand = modifiers.includes('control') || modifiers.includes('meta');
  const held = isCommand ? 'command' : modifiers.includes('shift') ? 'shift' : '';
  return CLIPBOARD_KEYS[`${held} ${key.toLowerCase()}`];
}

function usersClipboard(): ChromeToolError {
  return new ChromeToolError(
    'users-clipboard',
    'the clipboard contains something the user copied, so nothing was pasted. You can paste only text that you copied yourself. To enter other text, use the action "type".',
  );
}

/** Presses a key only if the element that was checked still has the focus. */
async function pressKey(
  context: ActionContext<ChromeTabHost, ChromeTab>,
  { element }: Pick<WriteTarget, 'element'>,
  { key, modifiers, text }: KeyPress,
): Promise<void> {
  const described = describeKey(key, modifiers);
  const { windowsVirtualKeyCode: nativeVirtualKeyCode } = described;
  const editing =
    process.platform === 'darwin' && modifiers.join() === 'meta' ? MAC_COMMANDS[key] : undefined;
  const down = {
    ...described,
    nativeVirtualKeyCode,
    type: text === undefined ? ('rawKeyDown' as const) : ('keyDown' as const),
    ...(text !== undefined && { text, unmodifiedText: text }),
    ...(editing && { commands: [editing] }),
  };
  const send = async () => {
    await sendCommand(context, 'Input.dispatchKeyEvent', down);
    const up = { ...described, nativeVirtualKeyCode };
    await sendCommand(context, 'Input.dispatchKeyEvent', { type: 'keyUp', ...up });
  };
  await (element ? sendInputTo(context, element, key, send) : send());
}
