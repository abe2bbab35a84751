import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { CLOSED_SHADOW_TREES, exposeClosedShadowTrees } from './closed-shadow-trees.ts';
import { openPage, type PageConnection, type PageKind } from './page-connection.ts';

/**
 * A person in front of the app: reads its window, clicks what is written there, types. Everything
 * waits until it can be done, as people do, and fails with what was seen instead.
 */
export interface SimulatedUser {
  /** The text in front: of an open dialog, else of the page. */
  text(): Promise<string>;
  sees(text: string): Promise<void>;
  /** The window was closed, or hides. */
  seesNothing(): Promise<void>;
  /** A real mouse click on the middle of the control with this text or label. */
  clicks(label: string): Promise<void>;
  /** The same with the other button of the mouse. */
  rightClicks(label: string): Promise<void>;
  /** Files from the desktop, on whatever has this label and takes them. */
  drops(label: string, ...paths: readonly string[]): Promise<void>;
  /** Into whatever has the focus. */
  types(text: string): Promise<void>;
  presses(key: keyof typeof KEYS, ...held: readonly (keyof typeof HELD_KEYS)[]): Promise<void>;
  /** The application's, by the button for it in the window. */
  opensMenu(): Promise<void>;
  /** With the window's own button. */
  closesWindow(): Promise<void>;
  /** Drags it there and to that size, or changes its state. */
  arrangesWindow(bounds: Protocol.Browser.Bounds): Promise<void>;
  /** A PNG of the page. */
  picture(): Promise<Buffer>;
  /**
   * The same person at another view of the window: the one whose address has this part. Without it
   * they are at the main page, or at a dialog over it.
   */
  at(address: string): SimulatedUser;
  /** Not a person's way: runs a script in the page, for its value. */
  evaluate(expression: string): Promise<unknown>;
}

const KEYS = { Enter: 13, Escape: 27, Tab: 9, F10: 121, ',': 188, b: 66, R: 82, u: 85 } as const;
const HELD_KEYS = { control: 2, shift: 8 } as const;
const PATIENCE_MS = 120_000;

/** Asked in the window. Before that it is a speck, which nobody finds. */
const HAS_APPEARED = 'outerWidth > 100';

/** Asked in the window: whether a dialog is open, and what its views show beside the main page. */
const WHAT_IS_OPEN = `({
  dialog: Boolean(document.querySelector('dialog[open]')),
  others: [...document.querySelectorAll('[data-layer]:not([data-layer=page]) > controlledframe')]
    .map(({ src }) => src),
})`;

/** The app must have been started with the browser argument `--remote-debugging-port=0`. */
export function createSimulatedUser(
  profileDirectory: string,
  view?: string,
  viewKind: 'webview' | 'page' = 'webview',
): SimulatedUser {
  const open = (type: PageKind, shows?: (address: string) => boolean) =>
    openPage(profileDirectory, type, shows);

  /** Each act looks for its page anew, so a new page or a new browser needs no care. */
  async function inFront<Result>(act: (page: PageConnection) => Promise<Result>): Promise<Result> {
    if (view !== undefined) {
      const other = await open(viewKind, (address) => address.includes(view));
      return act(other).finally(other.close);
    }
    const window = await open('app');
    try {
      const { dialog, others } = Object(await window.evaluate(WHAT_IS_OPEN));
      if (dialog) return await act(window);
      const page = await open('webview', (address) => !others.includes(address));
      return await act(page).finally(page.close);
    } finally {
      window.close();
    }
  }

  const text = () =>
    inFront(async (page) => {
      await exposeClosedShadowTrees(page);
      return String(await page.evaluate(TEXT_IN_FRONT));
    });

  /** Tries until it succeeds: the window may not be there yet, or be between two pages. */
  async function patiently(wish: string, attempt: () => Promise<boolean>): Promise<void> {
    const end = Date.now() + PATIENCE_MS;
    let problem = '';
    while (Date.now() < end) {
      const done = await attempt().catch((error: unknown) => {
        problem = String(error);
        return false;
      });
      if (done) return;
      await sleep(100);
    }
    const seen = await text().catch(() => problem);
    throw new Error(`Could not ${wish} within ${PATIENCE_MS / 1000} s. In front:\n${seen}`);
  }

  return Object.freeze({
    text,
    sees: (wanted: string) =>
      patiently(`see "${wanted}"`, async () => (await text()).includes(wanted)),
    seesNothing: () => patiently('see nothing', async () => (await text().catch(() => '')) === ''),
    clicks: (label: string) =>
      patiently(`click "${label}"`, () => inFront((page) => click(page, label, 'left'))),
    rightClicks: (label: string) =>
      patiently(`right-click "${label}"`, () => inFront((page) => click(page, label, 'right'))),
    drops: (label: string, ...paths: readonly string[]) =>
      patiently(`drop files on "${label}"`, () => inFront((page) => drop(page, label, paths))),
    opensMenu: () =>
      patiently('open the menu', async () => {
        const window = await open('app');
        try {
          if ((await window.evaluate(HAS_APPEARED)) !== true) return false;
          return await click(window, String(await window.evaluate('document.title')), 'left');
        } finally {
          window.close();
        }
      }),
    types: (value: string) =>
      inFront(async (page) => void (await page.send('Input.insertText', { text: value }))),
    presses: (key: keyof typeof KEYS, ...held: readonly (keyof typeof HELD_KEYS)[]) =>
      inFront(async (page) => {
        const modifiers = held.reduce((sum, name) => sum | HELD_KEYS[name], 0);
        const event = { key, code: key, windowsVirtualKeyCode: KEYS[key], modifiers };
        const character = key === 'Enter' ? { text: '\r' } : {};
        await page.send('Input.dispatchKeyEvent', { ...event, ...character, type: 'keyDown' });
        await page.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' });
      }),
    closesWindow: () =>
      patiently('close the window', async () => {
        const window = await open('app');
        try {
          if ((await window.evaluate(HAS_APPEARED)) !== true) return false;
          // It can be gone before the act is called done.
          await window.send('Page.close', {}).catch(() => {});
          return true;
        } finally {
          window.close();
        }
      }),
    async arrangesWindow(bounds: Protocol.Browser.Bounds): Promise<void> {
      const window = await open('app');
      try {
        const { windowId } = await window.send('Browser.getWindowForTarget', {});
        await window.send('Browser.setWindowBounds', { windowId, bounds });
      } finally {
        window.close();
      }
    },
    picture: () =>
      inFront(async (page) => {
        const { data } = await page.send('Page.captureScreenshot', {});
        return Buffer.from(String(data), 'base64');
      }),
    at: (address: string) => createSimulatedUser(profileDirectory, address, viewKind),
    evaluate: (expression: string) => inFront((page) => page.evaluate(expression)),
  });
}

/** Answers whether it has arrived. */
async function click(
  page: PageConnection,
  label: string,
  button: 'left' | 'right',
): Promise<boolean> {
  const middle = await aim(page, label, button === 'left' ? 'click' : 'contextmenu');
  if (!middle) return false;
  const mouse = { ...middle, button, clickCount: 1 };
  await page.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
  try {
    await page.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
    // A window that is just coming up may change its size under the mouse, or drop the click.
    return (await page.evaluate('globalThis[Symbol.for("click")]?.hit')) !== false;
  } catch {
    // The click has led away from the page, or ended the app, before it could be asked.
    return true;
  }
}

async function drop(
  page: PageConnection,
  label: string,
  files: readonly string[],
): Promise<boolean> {
  const middle = await aim(page, label, 'drop');
  if (!middle) return false;
  const dragged = { ...middle, data: { items: [], files, dragOperationsMask: 1 } };
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await page.send('Input.dispatchDragEvent', { ...dragged, type });
  }
  return (await page.evaluate('globalThis[Symbol.for("click")]?.hit')) === true;
}

/** Answers where the mouse is now, over what has this label, when the event will arrive there. */
async function aim(
  page: PageConnection,
  label: string,
  event: string,
): Promise<object | undefined> {
  await exposeClosedShadowTrees(page);
  const middle = await page.evaluate(middleOf(label, event));
  if (typeof middle !== 'object' || middle === null) return undefined;
  // What has only just come up over another page may not get the mouse yet: that page would.
  await moveTo(page, middle);
  const reached = await page.evaluate(`globalThis[Symbol.for('click')]?.reached`);
  return reached === true ? middle : undefined;
}

/** A mouse that stays where it was tells nobody. */
async function moveTo(page: PageConnection, place: object): Promise<void> {
  const { x, y } = Object(place);
  await page.send('Input.dispatchMouseEvent', { x: x + 1, y, type: 'mouseMoved' });
  await page.send('Input.dispatchMouseEvent', { x, y, type: 'mouseMoved' });
}

const TEXT_IN_FRONT = `(() => {
  if (document.visibilityState === 'hidden') return '';
  const trees = [...${CLOSED_SHADOW_TREES}, document];
  const dialog = trees.map((tree) => tree.querySelector('dialog[open]')).find(Boolean);
  const shown = ${CLOSED_SHADOW_TREES}.map((tree) => tree.lastElementChild)
    .filter((element) => element?.checkVisibility());
  return (dialog ? [dialog] : [document.body, ...shown]).map(({ innerText }) => innerText).join('\\n');
})()`;

/** Where a click on the control with this label lands, when it stands still and nothing covers it. */
function middleOf(label: string, event: string): string {
  return `(async () => {
    const labelled = (element) => [element.ariaLabel, element.innerText, element.title]
      .some((text) => text?.trim() === ${JSON.stringify(label)});
    const element = [document, ...${CLOSED_SHADOW_TREES}].flatMap((tree) => [...tree.querySelectorAll(
      'a, button, input, select, textarea, summary, label, [role], [contenteditable]',
    )]).findLast((element) => labelled(element) && element.checkVisibility() && !element.disabled);
    if (!element) return undefined;
    element.scrollIntoView({ block: 'nearest', behavior: 'instant' });
    const before = element.getBoundingClientRect();
    await new Promise((resolve) => setTimeout(resolve, 50));
    const { x, y, width, height } = element.getBoundingClientRect();
    if (x !== before.x || y !== before.y) return undefined;
    const middle = { x: x + width / 2, y: y + height / 2 };
    const tree = element.getRootNode();
    if (!element.contains(tree.elementFromPoint(middle.x, middle.y))) return undefined;
    const { promise: reached, resolve: reach } = Promise.withResolvers();
    setTimeout(reach, 500, false);
    tree.addEventListener('mousemove', ({ target }) => reach(element.contains(target)), {
      once: true,
      capture: true,
    });
    const click = globalThis[Symbol.for('click')] = { reached, hit: false };
    tree.addEventListener('${event}', ({ target }) => {
      click.hit = element.contains(target);
    }, { once: true, capture: true });
    return middle;
  })()`;
}
