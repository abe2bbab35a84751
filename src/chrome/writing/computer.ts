import {
  type ActionArguments,
  AgentBrowserError,
  badRequest,
  type Click,
  captureInCssPixels,
  clickElement,
  type ElementBox,
  type ElementRef,
  elementBox,
  holdFileDialogs,
  nodeCommand,
  notInteractable,
  position,
  refOf,
  resolveElement,
  sendTo,
} from '../../browser/index.ts';
import { isCount, isFiniteNumber, isOneOf, isText } from '../../common/records.ts';
import { wait } from '../../common/wait.ts';
import type { ChromeTab, ChromeWrite } from '../tabs/chrome-tab.ts';
import {
  coordinateArg,
  type Point,
  parseClickModifiers,
  parseKeySequence,
} from './input-arguments.ts';
import { moveMouse, nodeAt, pressKey, turnWheel } from './page-input.ts';
import { consentOf, type WriteInChrome } from './write-gate.ts';
import { type ChromeWriterParts, done, shownInput } from './writer-parts.ts';

export const COMPUTER_ACTIONS = [
  'left_click',
  'right_click',
  'double_click',
  'triple_click',
  'type',
  'key',
  'scroll',
  'scroll_to',
  'hover',
  'screenshot',
  'wait',
] as const;

const CLICKS = {
  left_click: { verb: 'Clicked', button: 'left', count: 1 },
  right_click: { verb: 'Right-clicked', button: 'right', count: 1 },
  double_click: { verb: 'Double-clicked', button: 'left', count: 2 },
  triple_click: { verb: 'Triple-clicked', button: 'left', count: 3 },
} as const satisfies Readonly<Record<string, Click & { readonly verb: string }>>;

const DIRECTIONS: Readonly<Record<string, Point>> = {
  up: { x: 0, y: -1 },
  down: { x: 0, y: 1 },
  left: { x: -1, y: 0 },
  right: { x: 1, y: 0 },
};

const LONGEST_TEXT = 20_000;
const MAX_REPEAT = 100;
const WHEEL_TICK = 100;
const MAX_WHEEL_TICKS = 30;
const MAX_WAIT_SECONDS = 10;
const SCREENSHOT_MAX_BYTES = 1_500_000;

type ComputerWrite = (write: WriteInChrome, values: ActionArguments) => Promise<object>;

/** The agent's mouse, keyboard and eyes on a page. */
export function createComputer(parts: ChromeWriterParts): ChromeWrite {
  const { host, authorize, operations } = parts;

  const click =
    ({ verb, button, count }: (typeof CLICKS)[keyof typeof CLICKS]): ComputerWrite =>
    async (write, values) => {
      const { tab, caller, signal } = write;
      const modifiers = parseClickModifiers(values.modifiers);
      const point = pointIn(values);
      const wanted = point ? await elementAt(write, point) : refOf(tab, values);
      const target = await authorize(write, { action: 'click', element: wanted });
      const element = target?.element ?? (await resolveElement(host, tab, wanted, signal));
      await act(tab, signal, async () => {
        const box = point
          ? { ...point, width: 0, height: 0 }
          : await elementBox(host, tab, element, signal);
        const name = target?.name;
        operations.aim(caller.sessionId, { rect: box, ...(name && { name }) });
        if (point && (await nodeAt(host, tab, point, signal)) !== wanted.node) {
          throw new AgentBrowserError(
            'stale-ref',
            `the element at ${placeOf(point)} changed before the click, so nothing was clicked. Take a screenshot again.`,
          );
        }
        const how = { button, count, modifiers };
        await clickElement(host, tab, element, middleOf(box), how, signal);
      });
      return done(tab, `${verb} ${point ? placeOf(point) : `element ${wanted.ref}`}`);
    };

  /**
   * Input that may set something off, up to what comes of it. When a page asks for files then, nobody
   * chooses any: the dialog would lie over whatever the person does. They may have it at all other times.
   */
  async function act(
    tab: ChromeTab,
    signal: AbortSignal,
    input: () => Promise<void>,
  ): Promise<void> {
    holdFileDialogs(tab, true);
    try {
      await host.withoutOverlay(tab, signal, input);
      await host.settle(tab, signal);
    } finally {
      holdFileDialogs(tab, false);
    }
  }

  async function elementAt({ tab, signal }: WriteInChrome, point: Point): Promise<ElementRef> {
    const node = await host.withoutOverlay(tab, signal, () => nodeAt(host, tab, point, signal));
    if (node !== undefined) {
      const known = [...tab.refs].find(([, its]) => its === node);
      return { ref: known?.[0] ?? placeOf(point), node };
    }
    throw notInteractable(
      `there is no element at ${placeOf(point)} on the page. Take a screenshot or call read_page.`,
    );
  }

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
      await (isLikeClick ? act(tab, signal, input) : host.withoutOverlay(tab, signal, input));
    }
    await host.settle(tab, signal);
    const words = keys.map(({ word }) => word).join(' ');
    return done(tab, `Pressed ${words}${repeat > 1 ? ` ×${repeat}` : ''}`);
  };

  const scroll: ComputerWrite = async ({ tab, signal }, values) => {
    await host.assertReadable(tab, tab.url);
    const { scroll_direction: direction, scroll_amount: amount = 3, coordinate } = values;
    const way = isText(direction) && Object.hasOwn(DIRECTIONS, direction) && DIRECTIONS[direction];
    if (!way) throw badRequest('scroll_direction must be up, down, left or right');
    if (!isCount(amount) || amount < 1 || amount > MAX_WHEEL_TICKS) {
      throw badRequest(`scroll_amount must be 1 to ${MAX_WHEEL_TICKS} wheel ticks`);
    }
    const point =
      coordinateArg(coordinate) ?? middleOf({ x: 0, y: 0, ...(await viewportOf(tab, signal)) });
    const distance = amount * WHEEL_TICK;
    const by = { x: way.x * distance, y: way.y * distance };
    await host.withoutOverlay(tab, signal, () => turnWheel(host, tab, point, by, signal));
    return done(tab, `Scrolled ${direction} ${amount} tick(s)`);
  };

  const scrollTo: ComputerWrite = async ({ tab, signal }, values) => {
    await host.assertReadable(tab, tab.url);
    const { ref, node } = refOf(tab, values);
    const wish = { backendNodeId: node };
    await nodeCommand(host, tab, ref, 'DOM.scrollIntoViewIfNeeded', wish, signal);
    return done(tab, `Scrolled element ${ref} into view`);
  };

  const hover: ComputerWrite = async ({ tab, signal }, values) => {
    await host.assertReadable(tab, tab.url);
    const given = pointIn(values);
    const point = given ?? middleOf(await elementBox(host, tab, refOf(tab, values), signal));
    await host.withoutOverlay(tab, signal, () => moveMouse(host, tab, point, signal));
    return done(tab, `Moved the mouse over ${given ? placeOf(given) : `element ${values.ref}`}`);
  };

  const screenshot: ComputerWrite = async ({ tab, signal }) => {
    await host.assertReadable(tab, tab.url);
    const wish = { type: 'jpeg', maxBytes: SCREENSHOT_MAX_BYTES } as const;
    const picture = await host.withoutOverlay(tab, signal, () =>
      captureInCssPixels(host, tab, wish, signal),
    );
    const viewport = await viewportOf(tab, signal);
    const { data, mediaType, ...page } = picture;
    return { tabId: tab.tabId, ...page, image: { data, mediaType }, viewport };
  };

  /** What is seen of the page, without its scroll bars: as in a picture of it. */
  async function viewportOf(tab: ChromeTab, signal: AbortSignal) {
    const { viewportWidth: width, viewportHeight: height } = await position(host, tab, signal);
    return { width, height };
  }

  const pause: ComputerWrite = async ({ tab, signal }, { duration = 1 }) => {
    if (!isFiniteNumber(duration) || duration < 0 || duration > MAX_WAIT_SECONDS) {
      throw badRequest(`duration must be 0 to ${MAX_WAIT_SECONDS} seconds`);
    }
    await wait(duration * 1000, signal);
    signal.throwIfAborted();
    await host.settle(tab, signal);
    return done(tab, `Waited ${duration} s`);
  };

  const actions: Readonly<Record<(typeof COMPUTER_ACTIONS)[number], ComputerWrite>> = {
    left_click: click(CLICKS.left_click),
    right_click: click(CLICKS.right_click),
    double_click: click(CLICKS.double_click),
    triple_click: click(CLICKS.triple_click),
    type,
    key,
    scroll,
    scroll_to: scrollTo,
    hover,
    screenshot,
    wait: pause,
  };

  return async (tab, caller, values, signal) => {
    const { action } = values;
    if (!isOneOf(COMPUTER_ACTIONS, action)) {
      throw badRequest(`action must be one of ${COMPUTER_ACTIONS.join(', ')}`);
    }
    return actions[action]({ tab, caller, consent: consentOf(values), signal }, values);
  };
}

/** Where the agent points to, unless it names an element. */
function pointIn({ ref, coordinate }: ActionArguments): Point | undefined {
  if (ref !== undefined) return undefined;
  const point = coordinateArg(coordinate);
  if (point) return point;
  throw badRequest(
    "give the element's ref (from read_page or find), or a coordinate [x, y] from a screenshot",
  );
}

const middleOf = ({ x, y, width, height }: ElementBox): Point => ({
  x: x + width / 2,
  y: y + height / 2,
});

const placeOf = ({ x, y }: Point) => `(${Math.round(x)}, ${Math.round(y)})`;
