import { findElement, pageFunction, sendTo, type WriteTarget } from '../../browser/index.ts';
import { describeKey, type KeyPress } from '../../common/keys.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import type { Point } from './input-arguments.ts';

const ELEMENT_AT = pageFunction(new URL('page/element-at.ts', import.meta.url));
/** On a Mac, pages do nothing by themselves for these; the browser has to be told. */
const MAC_COMMANDS: Readonly<Record<string, string>> = {
  a: 'selectAll',
  c: 'copy',
  v: 'paste',
  x: 'cut',
  z: 'undo',
};

/** Presses a key where the focus was when the press was judged, or not at all. */
export async function pressKey(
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

export async function moveMouse(
  host: ChromeTabHost,
  tab: ChromeTab,
  { x, y }: Point,
  signal: AbortSignal,
): Promise<void> {
  await host.command(tab, 'Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }, signal);
}

export async function turnWheel(
  host: ChromeTabHost,
  tab: ChromeTab,
  { x, y }: Point,
  by: Point,
  signal: AbortSignal,
): Promise<void> {
  const event = { type: 'mouseWheel', x, y, deltaX: by.x, deltaY: by.y };
  await host.command(tab, 'Input.dispatchMouseEvent', event, signal);
}

/** The element that a click there would reach. */
export async function nodeAt(
  host: ChromeTabHost,
  tab: ChromeTab,
  { x, y }: Point,
  signal: AbortSignal,
): Promise<number | undefined> {
  const found = await findElement(host, tab, `(${x}, ${y})`, ELEMENT_AT, [x, y], signal);
  return found?.node;
}
