import { isFiniteNumber, isText, nonEmptyText } from '../../common/records.ts';
import type { ActionArguments } from '../../page-automation/index.ts';
import {
  AgentBrowserError,
  badRequest,
  evaluate,
  INVALID_REF_MESSAGE,
  nodeCommand,
  pageFunction,
  position,
  READABLE_DOCUMENT,
  refOf,
  sendCommand,
} from '../../page-automation/index.ts';
import type { GuestAction } from './guest-host.ts';
import { screenshot } from './screenshot.ts';

const HAS_EXPECTED_TEXT = pageFunction(
  new URL('page/has-expected-text.ts', import.meta.url),
  READABLE_DOCUMENT,
);
const MAX_SCROLL_PIXELS = 100_000;
/** Time after which even a page with smooth scrolling has started to move. */
const SCROLL_SETTLE_MS = 150;
const MAX_WAIT_TEXT_LENGTH = 1000;
const MAX_WAIT_SECONDS = 60;
const DEFAULT_WAIT_SECONDS = 10;
const POLL_INTERVAL_MS = 200;

const scroll: GuestAction = async (context, args) => {
  const { host, tab, signal } = context;
  const deltaX = parsePixels(args, 'deltaX');
  const deltaY = parsePixels(args, 'deltaY');
  const toElement = args.ref !== undefined;
  if (toElement && !isText(args.ref)) throw badRequest(INVALID_REF_MESSAGE);
  if (!toElement && deltaX === 0 && deltaY === 0) {
    throw badRequest(
      'give deltaY (pixels, positive scrolls down) or deltaX, or the ref of an element to scroll into view',
    );
  }
  host.assertRendering(tab);
  const before = await position(context);
  if (toElement) {
    const { ref, node } = refOf(tab, args);
    const element = { backendNodeId: node };
    await nodeCommand(context, ref, 'DOM.scrollIntoViewIfNeeded', element);
  } else {
    const middle = {
      x: Math.round(before.viewportWidth / 2),
      y: Math.round(before.viewportHeight / 2),
    };
    const wheel = { ...middle, deltaX, deltaY };
    await sendCommand(context, 'Input.dispatchMouseEvent', { type: 'mouseWheel', ...wheel });
  }
  await host.pause(Math.min(host.settleMs, SCROLL_SETTLE_MS), signal);
  const { scrollX, scrollY, scrollHeight, viewportHeight } = await position(context);
  const moved = scrollX !== before.scrollX || scrollY !== before.scrollY;
  return {
    ...host.pageInfo(tab),
    scrollX,
    scrollY,
    scrollHeight,
    viewportHeight,
    ...(!moved &&
      !toElement && {
        note: 'The page did not move: it is already at that end, or the area under the pointer scrolls by itself (call browser_snapshot, then scroll to an element by ref).',
      }),
  };
};

function parsePixels(args: ActionArguments, name: 'deltaX' | 'deltaY'): number {
  const { [name]: pixels = 0 } = args;
  if (isFiniteNumber(pixels) && Math.abs(pixels) <= MAX_SCROLL_PIXELS) return pixels;
  throw badRequest(
    `${name} must be a number of pixels between -${MAX_SCROLL_PIXELS} and ${MAX_SCROLL_PIXELS}`,
  );
}

const waitFor: GuestAction = async (context, args) => {
  const { host, tab, signal } = context;
  const text = parseWaitText(args, 'text');
  const textGone = parseWaitText(args, 'textGone');
  const { time } = args;
  if (time !== undefined && !(isFiniteNumber(time) && time >= 0 && time <= MAX_WAIT_SECONDS)) {
    throw badRequest(`time must be a number of seconds between 0 and ${MAX_WAIT_SECONDS}`);
  }
  if (text === undefined && textGone === undefined) {
    if (time === undefined) {
      throw badRequest(
        'give text to wait for, textGone to wait until it disappears, or time in seconds',
      );
    }
    await host.pause(time * 1000, signal);
    return host.pageInfo(tab);
  }
  const seconds = time ?? DEFAULT_WAIT_SECONDS;
  const end = performance.now() + seconds * 1000;
  for (;;) {
    if (
      (await evaluate(context, HAS_EXPECTED_TEXT, [text, textGone]).catch(
        ignoreWhileNavigating,
      )) === true
    ) {
      return host.pageInfo(tab);
    }
    const left = end - performance.now();
    if (left <= 0) break;
    await host.pause(Math.min(POLL_INTERVAL_MS, left), signal);
  }
  const what =
    text === undefined
      ? `the text ${JSON.stringify(textGone)} did not go away`
      : `the text ${JSON.stringify(text)} did not appear`;
  throw new AgentBrowserError(
    'timeout',
    `${what} within ${seconds} s. Call browser_snapshot to see what the page shows now.`,
  );

  /** While the page navigates, its text cannot be read. The next attempt reads the new page. */
  function ignoreWhileNavigating(error: unknown): void {
    if (error instanceof AgentBrowserError || signal.aborted) throw error;
  }
};

function parseWaitText(args: ActionArguments, name: 'text' | 'textGone'): string | undefined {
  const { [name]: given } = args;
  const text = nonEmptyText(given);
  if (given !== undefined && (text === undefined || text.length > MAX_WAIT_TEXT_LENGTH)) {
    throw badRequest(
      `${name} must be non-empty text of at most ${MAX_WAIT_TEXT_LENGTH} characters`,
    );
  }
  return text;
}

const navigateBack: GuestAction = async (context) => {
  const { host, tab, signal } = context;
  tab.blocked = undefined;
  if (!(await host.within(() => tab.guest.back(), signal))) {
    return {
      ...host.pageInfo(tab),
      note: 'There is no previous page in this tab; nothing changed.',
    };
  }
  tab.refs = new Map();
  return host.afterInput(tab, signal);
};

/** Actions that scroll, show or leave a page, but change nothing on it. */
export const AGENT_PAGE_ACTIONS: Readonly<Record<string, GuestAction>> = {
  scroll,
  wait_for: waitFor,
  navigate_back: navigateBack,
  screenshot,
};
