import { badRequest, notInteractable, sendTo, type WriteTarget } from '../../browser/index.ts';
import { describeKey, type KeyPress } from '../../common/keys.ts';
import { isCount, isText } from '../../common/records.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import { parseKeySequence } from './input-arguments.ts';
import {
  act,
  type ChromeWriterParts,
  type ComputerWrite,
  done,
  shownInput,
} from './writer-parts.ts';

const LONGEST_TEXT = 20_000;
const MAX_REPEAT = 100;
/** On a Mac, pages do nothing by themselves for these; the browser has to be told. */
const MAC_COMMANDS: Readonly<Record<string, string>> = {
  a: 'selectAll',
  c: 'copy',
  v: 'paste',
  x: 'cut',
  z: 'undo',
};

/** What the agent types and presses, by its names for both. */
export function createKeyboard({ host, authorize }: ChromeWriterParts) {
  const type: ComputerWrite = async (write, { text }) => {
    const { tab, signal } = write;
    if (!isText(text) || text === '' || text.length > LONGEST_TEXT) {
      throw badRequest(
        `text must be 1 to ${LONGEST_TEXT} characters to type at the focused element`,
      );
    }
    const input = shownInput(text);
    const target = await authorize(write, { action: 'type', input, refusePassword: true });
    const element = target?.element;
    if (!element) {
      throw notInteractable(
        'nothing on the page has the focus, so nothing was typed. Click the field first.',
      );
    }
    const insert = async () => {
      await host.command(tab, 'Input.insertText', { text }, signal);
    };
    await host.withoutOverlay(tab, signal, () =>
      sendTo(host, tab, element, undefined, insert, signal),
    );
    return done(tab, `Typed ${[...text].length} character(s) at the focused element`);
  };

  const key: ComputerWrite = async (write, { text, repeat = 1 }) => {
    const { tab, signal } = write;
    const keys = parseKeySequence(text);
    if (!isCount(repeat) || repeat < 1 || repeat * keys.length > MAX_REPEAT) {
      throw badRequest(`repeat must be a whole number; at most ${MAX_REPEAT} key presses per call`);
    }
    for (const { word, press } of Array.from({ length: repeat }, () => keys).flat()) {
      // Each is judged on the page that the one before has left.
      const step = { action: 'press_key', key: word, input: word, refusePassword: true } as const;
      const target = await authorize(write, step);
      const input = () => pressKey(host, tab, target ?? {}, press, signal);
      const isLikeClick = press.key === 'Enter' || press.key === ' ';
      await (isLikeClick ? act(host, tab, signal, input) : host.withoutOverlay(tab, signal, input));
    }
    await host.settle(tab, signal);
    const words = keys.map(({ word }) => word).join(' ');
    return done(tab, `Pressed ${words}${repeat > 1 ? ` ×${repeat}` : ''}`);
  };

  return { type, key };
}

/** Presses a key where the focus was when the press was judged, or not at all. */
async function pressKey(
  host: ChromeTabHost,
  tab: ChromeTab,
  { element }: Pick<WriteTarget, 'element'>,
  { key, modifiers, text }: KeyPress,
  signal: AbortSignal,
): Promise<void> {
  const described = describeKey(key, modifiers);
  const { windowsVirtualKeyCode: nativeVirtualKeyCode } = described;
  const command =
    process.platform === 'darwin' && modifiers.join() === 'meta' ? MAC_COMMANDS[key] : undefined;
  const down = {
    ...described,
    nativeVirtualKeyCode,
    type: text === undefined ? 'rawKeyDown' : 'keyDown',
    ...(text !== undefined && { text, unmodifiedText: text }),
    ...(command && { commands: [command] }),
  };
  const send = async () => {
    await host.command(tab, 'Input.dispatchKeyEvent', down, signal);
    const up = { ...described, nativeVirtualKeyCode, type: 'keyUp' };
    await host.command(tab, 'Input.dispatchKeyEvent', up, signal);
  };
  await (element ? sendTo(host, tab, element, key, send, signal) : send());
}
