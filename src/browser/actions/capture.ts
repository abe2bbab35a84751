import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { isFiniteNumber, isOneOf, isRecord, isText } from '../../common/records.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { boxAround, type ElementBox, nodeCommand, refOf } from './elements.ts';
import { evaluate } from './evaluate.ts';
import type { GuestAction } from './guest-host.ts';
import { imageSize } from './image-size.ts';
import { pageFunction } from './page-function.ts';
import type { ActionArguments, PageHost, PageInfo, PageTab } from './page-host.ts';
import { type PagePosition, position } from './position.ts';
import { badRequest, notInteractable } from './refusals.ts';

export interface CaptureResult extends PageInfo {
  readonly mediaType: 'image/png' | 'image/jpeg';
  readonly width: number;
  readonly height: number;
  /** In Base64. */
  readonly data: string;
}

/** What the agent asks for. */
interface Wish {
  readonly type: 'png' | 'jpeg';
  /** Of one element in place of all that is seen of the page. */
  readonly ref: string | undefined;
  readonly maxBytes: number | undefined;
}

interface Camera {
  /** The part is given as what is seen of the page has it. */
  shoot(part: ElementBox, at: PagePosition, options: ShotOptions): Promise<Uint8Array>;
  /** In pixels, of a whole page. */
  readonly widest: number;
}

interface ShotOptions {
  readonly type: 'png' | 'jpeg';
  readonly scale: number;
  readonly quality?: number;
}

export const REF_IS_NO_TEXT = 'ref must be an element ref from the latest browser_snapshot';
const SCROLL_WINDOW_TO = pageFunction(new URL('page/scroll-window-to.ts', import.meta.url));
/** Wide enough to read a page by; more only costs the agent. */
const CAPTURE_WIDTH = 1280;
const MIN_CAPTURE_WIDTH = 160;
const MAX_CAPTURE_BYTES = 16 * 1024 * 1024;
const JPEG_STEPS = [80, 60, 40] as const;

/** On any host, with one pixel for each of the page's, so that what is seen can be pointed at. */
export async function captureInCssPixels(
  host: PageHost,
  tab: PageTab,
  values: ActionArguments,
  signal: AbortSignal,
): Promise<CaptureResult> {
  const camera: Camera = {
    widest: Number.POSITIVE_INFINITY,
    async shoot(part, { left, scrollY, zoom }, { type, quality, scale }) {
      const clip = {
        x: (part.x + left) * zoom,
        y: (part.y + scrollY) * zoom,
        width: part.width * zoom,
        height: part.height * zoom,
        scale,
      };
      const options = { format: type, quality, clip, captureBeyondViewport: false };
      const { data } = await host.command(tab, 'Page.captureScreenshot', options, signal);
      return Buffer.from(isText(data) ? data : '', 'base64');
    },
  };
  return capture(host, tab, parseWish(values), camera, signal);
}

/** Of the built-in browser, whose tabs can be seen while no person sees them. */
export const screenshot: GuestAction = async (host, tab, values, signal) => {
  const wish = parseWish(values);
  host.assertRendering(tab);
  const camera: Camera = {
    widest: CAPTURE_WIDTH,
    async shoot(area, _at, options) {
      try {
        return await host.within(() => tab.guest.capture({ area, ...options }), signal);
      } catch (error) {
        if (signal.aborted || isOwnFailure(error)) throw error;
        throw new AgentBrowserError(
          'window-hidden',
          `the ${BRAND_SHORT_NAME} window is not on screen (minimized, hidden in the tray, or on another desktop), so the browser tab cannot be captured. Nothing was done. Tell the user: "请恢复 ${BRAND_SHORT_NAME} 窗口" (bring the ${BRAND_SHORT_NAME} window back on screen), then try again.`,
        );
      }
    },
  };
  return capture(host, tab, wish, camera, signal);
};

function isOwnFailure(error: unknown): boolean {
  return error instanceof AgentBrowserError && error.code !== 'timeout';
}

function parseWish({ type = 'png', ref, maxBytes }: ActionArguments): Wish {
  if (!isOneOf(['png', 'jpeg'], type)) throw badRequest('type must be png or jpeg');
  if (ref !== undefined && !isText(ref)) throw badRequest(REF_IS_NO_TEXT);
  if (maxBytes !== undefined && !isByteLimit(maxBytes)) {
    throw badRequest(`maxBytes must be a whole number of bytes between 1 and ${MAX_CAPTURE_BYTES}`);
  }
  return { type, ref, maxBytes };
}

function isByteLimit(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAX_CAPTURE_BYTES;
}

/** Scrolls to an element, and back whatever comes of its picture. */
async function capture(
  host: PageHost,
  tab: PageTab,
  wish: Wish,
  camera: Camera,
  signal: AbortSignal,
): Promise<CaptureResult> {
  const before = await position(host, tab, signal);
  const scale = 1 / (await screenPixels(host, tab, signal));
  if (wish.ref === undefined) {
    const { viewportWidth: width, viewportHeight: height } = before;
    const largest = scale * Math.min(1, camera.widest / width);
    const all = { x: 0, y: 0, width, height };
    const picture = await shrinkToFit(wish, camera, all, before, largest);
    return { ...host.pageInfo(tab), ...picture };
  }
  try {
    const { ref, node } = refOf(tab, { ref: wish.ref });
    const element = { backendNodeId: node };
    await nodeCommand(host, tab, ref, 'DOM.scrollIntoViewIfNeeded', element, signal);
    const { model } = await nodeCommand(host, tab, ref, 'DOM.getBoxModel', element, signal);
    const at = await position(host, tab, signal);
    const part = visiblePart(ref, model, at);
    return { ...host.pageInfo(tab), ...(await shrinkToFit(wish, camera, part, at, scale)) };
  } finally {
    if (!signal.aborted) await scrollBack(host, tab, before, signal).catch(() => {});
  }
}

/** How many pixels of the screen one of the page takes, as far as the page can be believed. */
async function screenPixels(host: PageHost, tab: PageTab, signal: AbortSignal): Promise<number> {
  const ratio = await evaluate(host, tab, '() => devicePixelRatio', [], signal);
  return isFiniteNumber(ratio) ? Math.min(8, Math.max(0.25, ratio)) : 1;
}

async function scrollBack(
  host: PageHost,
  tab: PageTab,
  { scrollX, scrollY }: PagePosition,
  signal: AbortSignal,
): Promise<void> {
  const now = await position(host, tab, signal);
  if (now.scrollX === scrollX && now.scrollY === scrollY) return;
  await evaluate(host, tab, SCROLL_WINDOW_TO, [scrollX, scrollY], signal);
}

/** What is seen of an element with its border, in whole pixels. */
function visiblePart(
  ref: string,
  model: unknown,
  { viewportWidth, viewportHeight }: PagePosition,
): ElementBox {
  const box = isRecord(model) ? boxAround(model.border ?? model.content) : undefined;
  if (box) {
    const x = Math.max(0, Math.floor(box.x));
    const y = Math.max(0, Math.floor(box.y));
    const width = Math.min(viewportWidth, Math.ceil(box.x + box.width)) - x;
    const height = Math.min(viewportHeight, Math.ceil(box.y + box.height)) - y;
    if (width >= 1 && height >= 1) return { x, y, width, height };
  }
  throw notInteractable(
    `element ${ref} has no visible box to capture. Call browser_snapshot; it may be hidden, or capture the whole page instead.`,
  );
}

/** The best picture within the limit: first of lower quality, then smaller. */
async function shrinkToFit(
  { type, maxBytes = Number.POSITIVE_INFINITY }: Wish,
  camera: Camera,
  part: ElementBox,
  at: PagePosition,
  largest: number,
): Promise<Omit<CaptureResult, keyof PageInfo>> {
  const qualities = type === 'png' ? [undefined] : JPEG_STEPS;
  for (let scale = largest; ; scale /= 2) {
    let width = 0;
    for (const quality of qualities) {
      const options = { type, scale, ...(quality !== undefined && { quality }) };
      const bytes = await camera.shoot(part, at, options);
      const size = imageSize(bytes);
      if (!size) {
        throw new AgentBrowserError(
          'unavailable',
          'the browser tab gave no picture (it may be loading or not shown). Use browser_snapshot to read the page.',
        );
      }
      if (bytes.length <= maxBytes) {
        const data = Buffer.from(bytes).toString('base64');
        return { mediaType: `image/${type}`, ...size, data };
      }
      width = size.width;
    }
    if (Math.floor(width / 2) < MIN_CAPTURE_WIDTH) break;
  }
  throw new AgentBrowserError(
    'capture-too-large',
    `the picture is still over ${maxBytes} bytes at the smallest size, so it was not sent. Capture one element with ref, or read the page as text with browser_snapshot.`,
  );
}
