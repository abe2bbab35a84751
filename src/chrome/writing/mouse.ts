import {
  type ActionArguments,
  AgentBrowserError,
  badRequest,
  type Click,
  COMMAND_KEY,
  callOn,
  clickElement,
  type ElementBox,
  type ElementRef,
  elementBox,
  evaluate,
  findElement,
  nodeCommand,
  notInteractable,
  pageFunction,
  refOf,
  resolveElement,
} from '../../browser/index.ts';
import { modifierBits } from '../../common/keys.ts';
import { isCount, isText } from '../../common/records.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import { coordinateArg, type Point, parseClickModifiers } from './input-arguments.ts';
import type { ChromeWriteContext } from './write-gate.ts';
import {
  type ChromeWriterServices,
  type ComputerWrite,
  runPageInput,
  toWriteResult,
  viewportSize,
} from './writer-services.ts';

const ELEMENT_AT = pageFunction(new URL('page/element-at.ts', import.meta.url));
const HAS_MOVED = pageFunction(new URL('page/has-moved.ts', import.meta.url));
const OPENS_TAB = `function () {
  return this.closest('a[href], area[href]')?.target.toLowerCase() === '_blank';
}`;
/** With it Chrome opens the new tab behind the one that the person writes in, and they lose no letters. */
const BEHIND = modifierBits([COMMAND_KEY]);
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

const WHEEL_TICK = 100;
const MAX_WHEEL_TICKS = 30;

/** Each way to use the mouse on a page, by the agent's name for it. */
export function createMouse({ host, authorize, operations }: ChromeWriterServices) {
  const click =
    ({ verb, button, count }: (typeof CLICKS)[keyof typeof CLICKS]): ComputerWrite =>
    async (write, values) => {
      const { tab, caller, signal } = write;
      const modifiers = parseClickModifiers(values.modifiers);
      const point = pointIn(values);
      const wanted = point ? await elementAt(write, point) : refOf(tab, values);
      const target = await authorize(write, { action: 'click', element: wanted });
      const element = target?.element ?? (await resolveElement(host, tab, wanted, signal));
      await runPageInput(host, tab, signal, async () => {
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
        const isPlain = button === 'left' && modifiers === 0;
        const opensTab =
          isPlain && (await callOn(host, tab, wanted.ref, element.objectId, OPENS_TAB, [], signal));
        const how = { button, count, modifiers: opensTab ? BEHIND : modifiers };
        await clickElement(host, tab, element, middleOf(box), how, signal);
      });
      return toWriteResult(tab, `${verb} ${point ? placeOf(point) : `element ${wanted.ref}`}`);
    };

  async function elementAt({ tab, signal }: ChromeWriteContext, point: Point): Promise<ElementRef> {
    const node = await host.withoutOverlay(tab, signal, async () => {
      if (await evaluate(host, tab, HAS_MOVED, [point.x, point.y], signal)) throw movedOn(point);
      return nodeAt(host, tab, point, signal);
    });
    if (node !== undefined) {
      const known = [...tab.refs].find(([, its]) => its === node);
      return { ref: known?.[0] ?? placeOf(point), node };
    }
    throw notInteractable(
      `there is no element at ${placeOf(point)} on the page. Take a screenshot or call read_page.`,
    );
  }

  /** One event of the mouse, with nothing of ours in its way. */
  async function send({ tab, signal }: ChromeWriteContext, event: object): Promise<void> {
    const method = 'Input.dispatchMouseEvent';
    await host.withoutOverlay(tab, signal, () => host.command(tab, method, event, signal));
  }

  const scroll: ComputerWrite = async (write, values) => {
    const { tab, signal } = write;
    await host.assertReadable(tab, tab.url);
    const { scroll_direction: direction, scroll_amount: amount = 3, coordinate } = values;
    const way = isText(direction) && Object.hasOwn(DIRECTIONS, direction) && DIRECTIONS[direction];
    if (!way) throw badRequest('scroll_direction must be up, down, left or right');
    if (!isCount(amount) || amount < 1 || amount > MAX_WHEEL_TICKS) {
      throw badRequest(`scroll_amount must be 1 to ${MAX_WHEEL_TICKS} wheel ticks`);
    }
    const point =
      coordinateArg(coordinate) ??
      middleOf({ x: 0, y: 0, ...(await viewportSize(host, tab, signal)) });
    const distance = amount * WHEEL_TICK;
    const by = { deltaX: way.x * distance, deltaY: way.y * distance };
    await send(write, { type: 'mouseWheel', ...point, ...by });
    return toWriteResult(tab, `Scrolled ${direction} ${amount} tick(s)`);
  };

  const scrollTo: ComputerWrite = async ({ tab, signal }, values) => {
    await host.assertReadable(tab, tab.url);
    const { ref, node } = refOf(tab, values);
    const wish = { backendNodeId: node };
    await nodeCommand(host, tab, ref, 'DOM.scrollIntoViewIfNeeded', wish, signal);
    return toWriteResult(tab, `Scrolled element ${ref} into view`);
  };

  const hover: ComputerWrite = async (write, values) => {
    const { tab, signal } = write;
    await host.assertReadable(tab, tab.url);
    const given = pointIn(values);
    const point = given ?? middleOf(await elementBox(host, tab, refOf(tab, values), signal));
    await send(write, { type: 'mouseMoved', ...point });
    return toWriteResult(
      tab,
      `Moved the mouse over ${given ? placeOf(given) : `element ${values.ref}`}`,
    );
  };

  return {
    left_click: click(CLICKS.left_click),
    right_click: click(CLICKS.right_click),
    double_click: click(CLICKS.double_click),
    triple_click: click(CLICKS.triple_click),
    scroll,
    scroll_to: scrollTo,
    hover,
  };
}

/** People scroll while they watch, and pages grow while the agent thinks. */
const movedOn = (point: Point) =>
  new AgentBrowserError(
    'stale-ref',
    `the page has moved since your last screenshot, and something else is at ${placeOf(point)} now, so nothing was clicked. Take a screenshot again.`,
  );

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

/** The element that a click there would reach. */
async function nodeAt(
  host: ChromeTabHost,
  tab: ChromeTab,
  { x, y }: Point,
  signal: AbortSignal,
): Promise<number | undefined> {
  const found = await findElement(host, tab, `(${x}, ${y})`, ELEMENT_AT, [x, y], signal);
  return found?.node;
}
