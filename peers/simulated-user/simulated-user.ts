import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { CLOSED_SHADOW_TREES, exposeClosedShadowTrees } from './closed-shadow-trees.ts';
import { openPage, type PageConnection, type PageKind } from './page-connection.ts';

/**
 * Uses the app as a user does: reads its window, clicks labels, types. Every action waits until it
 * is possible, and otherwise throws with the text that the window shows.
 */
export interface SimulatedUser {
  /** Returns the visible text: of the open dialog, or else of the page. */
  text(): Promise<string>;
  sees(text: string): Promise<void>;
  /** Waits until the window is closed or hidden. */
  seesNothing(): Promise<void>;
  /** Clicks the middle of the control that has this text or label. */
  clicks(label: string): Promise<void>;
  /** Right-clicks the control that has this text or label. */
  rightClicks(label: string): Promise<void>;
  /** Drops files from the desktop on the control that has this label. */
  drops(label: string, ...paths: readonly string[]): Promise<void>;
  /** Types into the focused field. */
  types(text: string): Promise<void>;
  presses(key: keyof typeof KEYS, ...held: readonly (keyof typeof HELD_KEYS)[]): Promise<void>;
  /** Opens the application menu with its button in the window. */
  opensMenu(): Promise<void>;
  /** Closes the window as its close button does. */
  closesWindow(): Promise<void>;
  /** Moves and resizes the window, or minimizes or restores it. */
  arrangesWindow(bounds: Protocol.Browser.Bounds): Promise<void>;
  /** Returns a screenshot of the page as PNG. */
  picture(): Promise<Buffer>;
  /**
   * Returns the user at the view whose address contains this text. Otherwise the user is at the
   * main page, or at a dialog over it.
   */
  at(address: string): SimulatedUser;
  /** Runs a script in the page, and returns its value. */
  evaluate(expression: string): Promise<unknown>;
}

const KEYS = {
  Enter: 13,
  Escape: 27,
  Tab: 9,
  End: 35,
  Home: 36,
  F10: 121,
  ',': 188,
  b: 66,
  R: 82,
  u: 85,
  w: 87,
} as const;
const HELD_KEYS = { control: 2, shift: 8 } as const;
const TIMEOUT_MS = 120_000;

/** Evaluated in the window. It is tiny until the app shows it. */
const HAS_APPEARED = 'outerWidth > 100';

/**
 * Evaluated in the window: whether a dialog is open, and the addresses of the views beside the main
 * page.
 */
const WHAT_IS_OPEN = `({
  dialog: Boolean(document.querySelector('dialog[open]')),
  others: [...document.querySelectorAll('[data-layer]:not([data-layer=page]) > controlledframe')]
    .map(({ src }) => src),
})`;

/** Connects to an app that was started with the browser argument `--remote-debugging-port=0`. */
export function createSimulatedUser(
  profileDirectory: string,
  view?: string,
  viewKind: 'webview' | 'page' = 'webview',
): SimulatedUser {
  const open = (type: PageKind, shows?: (address: string) => boolean) =>
    openPage(profileDirectory, type, shows);

  /**
   * Runs the action on the page in front. Finds the page anew each time, because it may be
   * replaced.
   */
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

  /**
   * Repeats the attempt until it returns true. The window may not exist yet, or be loading a page.
   */
  async function retry(what: string, attempt: () => Promise<boolean>): Promise<void> {
    const end = Date.now() + TIMEOUT_MS;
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
    throw new Error(`Could not ${what} within ${TIMEOUT_MS / 1000} s. The window shows:\n${seen}`);
  }

  return Object.freeze({
    text,
    sees: (wanted: string) => retry(`see "${wanted}"`, async () => (await text()).includes(wanted)),
    seesNothing: () => retry('see nothing', async () => (await text().catch(() => '')) === ''),
    clicks: (label: string) =>
      retry(`click "${label}"`, () => inFront((page) => click(page, label, 'left'))),
    rightClicks: (label: string) =>
      retry(`right-click "${label}"`, () => inFront((page) => click(page, label, 'right'))),
    drops: (label: string, ...paths: readonly string[]) =>
      retry(`drop files on "${label}"`, () => inFront((page) => drop(page, label, paths))),
    opensMenu: () =>
      retry('open the menu', async () => {
        const window = await open('app');
        try {
          if ((await window.evaluate(HAS_APPEARED)) !== true) return false;
          const label = await window.evaluate(`document.querySelector('.menu-button')?.ariaLabel`);
          return await click(window, String(label), 'left');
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
      retry('close the window', async () => {
        const window = await open('app');
        try {
          if ((await window.evaluate(HAS_APPEARED)) !== true) return false;
          // The window may close before the command returns.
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

/** Returns false if the click did not reach the control. */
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
    // A window that is just opening may resize under the mouse, or lose the click.
    return (await page.evaluate('globalThis[Symbol.for("click")]?.hit')) !== false;
  } catch {
    // The click has closed the page, or the app.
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

/**
 * Moves the mouse over the control. Returns the position, or undefined if a click would not reach
 * it.
 */
async function aim(
  page: PageConnection,
  label: string,
  event: string,
): Promise<object | undefined> {
  await exposeClosedShadowTrees(page);
  const middle = await page.evaluate(middleOf(label, event));
  if (typeof middle !== 'object' || middle === null) return undefined;
  // A view that has just appeared over another page may not receive mouse events yet.
  await moveTo(page, middle);
  const reached = await page.evaluate(`globalThis[Symbol.for('click')]?.reached`);
  return reached === true ? middle : undefined;
}

/** Moves the mouse in two steps, because a mouse that is already there sends no event. */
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

/**
 * Returns a script that finds the middle of the control, if it does not move and nothing covers it.
 */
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
