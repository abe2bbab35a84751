import type { Protocol } from 'devtools-protocol';
import { modifierBits } from '../../common/keys.ts';
import { isCount, isText } from '../../common/records.ts';
import {
  type ActionArguments,
  type ActionContext,
  AgentBrowserError,
  badRequest,
  type Click,
  COMMAND_KEY,
  CONTENT_BOX,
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
  sendCommand,
} from '../../page-automation/index.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import { coordinateArg, type Point, parseClickModifiers } from './input-arguments.ts';
import type { ChromeWriteContext } from './write-gate.ts';
import {
  afterFileDialog,
  type ChromeWriterServices,
  type ComputerWrite,
  runPageInput,
  toWriteResult,
  viewportSize,
} from './writer-services.ts';

const ELEMENT_AT = pageFunction(new URL('page/element-at.ts', import.meta.url), CONTENT_BOX);
const HAS_MOVED = pageFunction(new URL('page/has-moved.ts', import.meta.url));
const OPENS_TAB = `function () {
  const link = this.closest('a, area');
  return link?.getAttribute('target')?.toLowerCase() === '_blank';
}`;
/**
 * Modifier with which Chrome opens a new tab in the background, so that the user can go on typing
 * in their own tab.
 */
const BACKGROUND_TAB_MODIFIER = modifierBits([COMMAND_KEY]);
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

/** Creates the mouse actions, by the agent's names for them. */
export function createMouse({ host, authorize, operations }: ChromeWriterServices) {
  const click =
    ({ verb, button, count }: (typeof CLICKS)[keyof typeof CLICKS]): ComputerWrite =>
    async (write, values) => {
      const { tab, caller } = write;
      const modifiers = parseClickModifiers(values.modifiers);
      const point = pointIn(values);
      const wanted = point ? await elementAt(write, point) : refOf(tab, values);
      const target = await authorize(write, { action: 'click', element: wanted });
      const element = target?.element ?? (await resolveElement(write, wanted));
      const dialog = await runPageInput(write, async () => {
        const box = point ? { ...point, width: 0, height: 0 } : await elementBox(write, element);
        const name = target?.name;
        operations.aim(caller.sessionId, { rect: box, ...(name && { name }) });
        if (point && (await nodeAt(write, point)) !== wanted.node) {
          throw new AgentBrowserError(
            'stale-ref',
            `the element at ${describePoint(point)} changed before the click, so nothing was clicked. Take a screenshot again.`,
          );
        }
        const isPlain = button === 'left' && modifiers === 0;
        const opensTab =
          isPlain && (await callOn(write, wanted.ref, element.objectId, OPENS_TAB, []));
        const how = { button, count, modifiers: opensTab ? BACKGROUND_TAB_MODIFIER : modifiers };
        await clickElement(write, element, middleOf(box), how);
      });
      return toWriteResult(
        tab,
        `${verb} ${point ? describePoint(point) : `element ${wanted.ref}`}${afterFileDialog(dialog)}`,
      );
    };

  async function elementAt(write: ChromeWriteContext, point: Point): Promise<ElementRef> {
    const { tab, signal } = write;
    const node = await host.withoutOverlay(tab, signal, async () => {
      if (await evaluate(write, HAS_MOVED, [point.x, point.y])) throw movedOn(point);
      return nodeAt(write, point);
    });
    if (node !== undefined) {
      const known = [...tab.refs].find(([, its]) => its === node);
      return { ref: known?.[0] ?? describePoint(point), node };
    }
    throw notInteractable(
      `there is no element at ${describePoint(point)} on the page. Take a screenshot or call read_page.`,
    );
  }

  /** Sends a mouse event while the overlay is hidden. */
  async function send(
    write: ChromeWriteContext,
    event: Protocol.Input.DispatchMouseEventRequest,
  ): Promise<void> {
    const { tab, signal } = write;
    const method = 'Input.dispatchMouseEvent';
    await host.withoutOverlay(tab, signal, () => sendCommand(write, method, event));
  }

  const scroll: ComputerWrite = async (write, values) => {
    const { tab } = write;
    await host.assertReadable(tab, tab.url);
    const { scroll_direction: direction, scroll_amount: amount = 3, coordinate } = values;
    const way = isText(direction) && Object.hasOwn(DIRECTIONS, direction) && DIRECTIONS[direction];
    if (!way) throw badRequest('scroll_direction must be up, down, left or right');
    if (!isCount(amount) || amount < 1 || amount > MAX_WHEEL_TICKS) {
      throw badRequest(`scroll_amount must be 1 to ${MAX_WHEEL_TICKS} wheel ticks`);
    }
    const point =
      coordinateArg(coordinate) ?? middleOf({ x: 0, y: 0, ...(await viewportSize(write)) });
    const distance = amount * WHEEL_TICK;
    const by = { deltaX: way.x * distance, deltaY: way.y * distance };
    await send(write, { type: 'mouseWheel', ...point, ...by });
    return toWriteResult(tab, `Scrolled ${direction} ${amount} tick(s)`);
  };

  const scrollTo: ComputerWrite = async (write, values) => {
    const { tab } = write;
    await host.assertReadable(tab, tab.url);
    const { ref, node } = refOf(tab, values);
    const parameters = { backendNodeId: node };
    await nodeCommand(write, ref, 'DOM.scrollIntoViewIfNeeded', parameters);
    return toWriteResult(tab, `Scrolled element ${ref} into view`);
  };

  const hover: ComputerWrite = async (write, values) => {
    const { tab } = write;
    await host.assertReadable(tab, tab.url);
    const given = pointIn(values);
    const point = given ?? middleOf(await elementBox(write, refOf(tab, values)));
    await send(write, { type: 'mouseMoved', ...point });
    return toWriteResult(
      tab,
      `Moved the mouse over ${given ? describePoint(given) : `element ${values.ref}`}`,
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

/** The user may have scrolled, or the page may have changed, while the agent was thinking. */
const movedOn = (point: Point) =>
  new AgentBrowserError(
    'stale-ref',
    `the page changed after your last screenshot, and something else is now at ${describePoint(point)}. Nothing was clicked. Take a new screenshot.`,
  );

/** Returns the coordinate of the call, or undefined if it names an element. */
function pointIn({ ref, coordinate }: ActionArguments): Point | undefined {
  if (ref !== undefined) return undefined;
  const point = coordinateArg(coordinate);
  if (point) return point;
  throw badRequest(
    "give the element's ref (from read_page or find), or a coordinate [x, y] from a screenshot",
  );
}

export const middleOf = ({ x, y, width, height }: ElementBox): Point => ({
  x: x + width / 2,
  y: y + height / 2,
});

const describePoint = ({ x, y }: Point) => `(${Math.round(x)}, ${Math.round(y)})`;

/** Returns the element that a click at this point would reach. */
async function nodeAt(
  context: ActionContext<ChromeTabHost, ChromeTab>,
  { x, y }: Point,
): Promise<number | undefined> {
  const found = await findElement(context, `(${x}, ${y})`, ELEMENT_AT, [x, y]);
  return found?.node;
}
