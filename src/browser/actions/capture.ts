import { isFiniteNumber, isOneOf, isRecord, isText } from '../../common/records.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { boxAround, type ElementBox, nodeCommand, refOf } from './elements.ts';
import { evaluate } from './evaluate.ts';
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
interface CaptureRequest {
  readonly type: 'png' | 'jpeg';
  /** Of one element in place of all that is seen of the page. */
  readonly ref: string | undefined;
  readonly maxBytes: number | undefined;
}

export interface CaptureMethod {
  /** The part is given as what is seen of the page has it. */
  captureArea(part: ElementBox, at: PagePosition, options: ShotOptions): Promise<Uint8Array>;
  /** In pixels, of a whole page. */
  readonly maxWidth: number;
}

interface ShotOptions {
  readonly type: 'png' | 'jpeg';
  readonly scale: number;
  readonly quality?: number;
}

export const INVALID_REF_MESSAGE = 'ref must be an element ref from the latest browser_snapshot';
const SCROLL_WINDOW_TO = pageFunction(new URL('page/scroll-window-to.ts', import.meta.url));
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
  const camera: CaptureMethod = {
    maxWidth: Number.POSITIVE_INFINITY,
    async captureArea(part, { left, scrollY, zoom }, { type, quality, scale }) {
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
  return capture(host, tab, parseCaptureRequest(values), camera, signal);
}

export function parseCaptureRequest({
  type = 'png',
  ref,
  maxBytes,
}: ActionArguments): CaptureRequest {
  if (!isOneOf(['png', 'jpeg'], type)) throw badRequest('type must be png or jpeg');
  if (ref !== undefined && !isText(ref)) throw badRequest(INVALID_REF_MESSAGE);
  if (maxBytes !== undefined && !isByteLimit(maxBytes)) {
    throw badRequest(`maxBytes must be a whole number of bytes between 1 and ${MAX_CAPTURE_BYTES}`);
  }
  return { type, ref, maxBytes };
}

function isByteLimit(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAX_CAPTURE_BYTES;
}

/** Scrolls to an element, and back whatever comes of its picture. */
export async function capture(
  host: PageHost,
  tab: PageTab,
  wish: CaptureRequest,
  camera: CaptureMethod,
  signal: AbortSignal,
): Promise<CaptureResult> {
  const before = await position(host, tab, signal);
  const scale = 1 / (await screenPixels(host, tab, signal));
  if (wish.ref === undefined) {
    const { viewportWidth: width, viewportHeight: height } = before;
    const largest = scale * Math.min(1, camera.maxWidth / width);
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
  { type, maxBytes = Number.POSITIVE_INFINITY }: CaptureRequest,
  camera: CaptureMethod,
  part: ElementBox,
  at: PagePosition,
  largest: number,
): Promise<Omit<CaptureResult, keyof PageInfo>> {
  const qualities = type === 'png' ? [undefined] : JPEG_STEPS;
  for (let scale = largest; ; scale /= 2) {
    let width = 0;
    for (const quality of qualities) {
      const options = { type, scale, ...(quality !== undefined && { quality }) };
      const bytes = await camera.captureArea(part, at, options);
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
