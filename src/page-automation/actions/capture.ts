import { isFiniteNumber, isOneOf, isRecord, isText } from '../../common/records.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { boxAround, type ElementBox, nodeCommand, refOf } from './elements.ts';
import { evaluate } from './evaluate.ts';
import { imageSize } from './image-size.ts';
import { pageFunction } from './page-function.ts';
import type { ActionArguments, PageInfo } from './page-host.ts';
import { type ActionContext, sendCommand } from './page-host.ts';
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
  context: ActionContext,
  values: ActionArguments,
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
      const { data } = await sendCommand(context, 'Page.captureScreenshot', options);
      return Buffer.from(isText(data) ? data : '', 'base64');
    },
  };
  return capture(context, parseCaptureRequest(values), camera);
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
  context: ActionContext,
  request: CaptureRequest,
  camera: CaptureMethod,
): Promise<CaptureResult> {
  const { host, tab, signal } = context;
  const before = await position(context);
  const scale = 1 / (await screenPixels(context));
  if (request.ref === undefined) {
    const { viewportWidth: width, viewportHeight: height } = before;
    const largest = scale * Math.min(1, camera.maxWidth / width);
    const all = { x: 0, y: 0, width, height };
    const picture = await shrinkToFit(request, camera, all, before, largest);
    return { ...host.pageInfo(tab), ...picture };
  }
  try {
    const { ref, node } = refOf(tab, { ref: request.ref });
    const element = { backendNodeId: node };
    await nodeCommand(context, ref, 'DOM.scrollIntoViewIfNeeded', element);
    const { model } = await nodeCommand(context, ref, 'DOM.getBoxModel', element);
    const now = await position(context);
    const part = visiblePart(ref, model, now);
    return { ...host.pageInfo(tab), ...(await shrinkToFit(request, camera, part, now, scale)) };
  } finally {
    if (!signal.aborted) await scrollBack(context, before).catch(() => {});
  }
}

/** How many pixels of the screen one of the page takes, as far as the page can be believed. */
async function screenPixels(context: ActionContext): Promise<number> {
  const ratio = await evaluate(context, '() => devicePixelRatio', []);
  return isFiniteNumber(ratio) ? Math.min(8, Math.max(0.25, ratio)) : 1;
}

async function scrollBack(
  context: ActionContext,
  { scrollX, scrollY }: PagePosition,
): Promise<void> {
  const now = await position(context);
  if (now.scrollX === scrollX && now.scrollY === scrollY) return;
  await evaluate(context, SCROLL_WINDOW_TO, [scrollX, scrollY]);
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
