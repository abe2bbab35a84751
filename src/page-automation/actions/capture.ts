import type { Protocol } from 'devtools-protocol';
import { isFiniteNumber, isOneOf, isText } from '../../common/records.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { withMaskedSecrets } from '../secrets/mask-secrets.ts';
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
  /** The picture in Base64. */
  readonly data: string;
}

/** Checked arguments of a screenshot. */
interface CaptureRequest {
  readonly type: 'png' | 'jpeg';
  /** The element to capture, instead of the visible part of the page. */
  readonly ref: string | undefined;
  readonly maxBytes: number | undefined;
}

export interface CaptureMethod {
  /** Captures an area, which is relative to the visible part of the page. */
  captureArea(
    area: ElementBox,
    position: PagePosition,
    options: PictureOptions,
  ): Promise<Uint8Array>;
  /** Width limit for a picture of the whole visible page, in pixels. */
  readonly maxWidth: number;
}

interface PictureOptions {
  readonly type: 'png' | 'jpeg';
  readonly scale: number;
  readonly quality?: number;
}

export const INVALID_REF_MESSAGE = 'ref must be an element ref from the latest browser_snapshot';
const SCROLL_WINDOW_TO = pageFunction(new URL('page/scroll-window-to.ts', import.meta.url));
const MIN_CAPTURE_WIDTH = 160;
const MAX_CAPTURE_BYTES = 16 * 1024 * 1024;
const JPEG_STEPS = [80, 60, 40] as const;

/**
 * Takes a screenshot with one pixel per CSS pixel, so that the agent can click at its coordinates.
 */
export async function captureInCssPixels(
  context: ActionContext,
  args: ActionArguments,
): Promise<CaptureResult> {
  const method: CaptureMethod = {
    maxWidth: Number.POSITIVE_INFINITY,
    async captureArea(area, { left, scrollY, zoom }, { type, quality, scale }) {
      const clip = {
        x: (area.x + left) * zoom,
        y: (area.y + scrollY) * zoom,
        width: area.width * zoom,
        height: area.height * zoom,
        scale,
      };
      const options = { format: type, clip, ...(quality !== undefined && { quality }) };
      const { data } = await sendCommand(context, 'Page.captureScreenshot', options);
      return Buffer.from(data, 'base64');
    },
  };
  return capture(context, parseCaptureRequest(args), method);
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

/**
 * Takes a screenshot, in which passwords are masked. For an element, scrolls there and always back
 * again.
 */
export async function capture(
  context: ActionContext,
  request: CaptureRequest,
  method: CaptureMethod,
): Promise<CaptureResult> {
  const { host, tab, signal } = context;
  const before = await position(context);
  const scale = 1 / (await screenPixels(context));
  const take = (area: ElementBox, at: PagePosition, maxScale: number) =>
    withMaskedSecrets(context, () => shrinkToFit(request, method, area, at, maxScale));
  if (request.ref === undefined) {
    const { viewportWidth: width, viewportHeight: height } = before;
    const maxScale = scale * Math.min(1, method.maxWidth / width);
    const all = { x: 0, y: 0, width, height };
    return { ...host.pageInfo(tab), ...(await take(all, before, maxScale)) };
  }
  try {
    const { ref, node } = refOf(tab, { ref: request.ref });
    const element = { backendNodeId: node };
    await nodeCommand(context, ref, 'DOM.scrollIntoViewIfNeeded', element);
    const { model } = await nodeCommand(context, ref, 'DOM.getBoxModel', element);
    const now = await position(context);
    const area = visiblePart(ref, model, now);
    return { ...host.pageInfo(tab), ...(await take(area, now, scale)) };
  } finally {
    if (!signal.aborted) await scrollBack(context, before).catch(() => {});
  }
}

/**
 * Returns the number of screen pixels per CSS pixel. The page can lie about it, so the value is
 * limited.
 */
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

/** Returns the visible area of an element including its border, in whole pixels. */
function visiblePart(
  ref: string,
  model: Protocol.DOM.BoxModel,
  { viewportWidth, viewportHeight }: PagePosition,
): ElementBox {
  const box = boxAround(model.border);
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

/** Lowers the quality, then the size, until the picture is within the size limit. */
async function shrinkToFit(
  { type, maxBytes = Number.POSITIVE_INFINITY }: CaptureRequest,
  method: CaptureMethod,
  area: ElementBox,
  position: PagePosition,
  maxScale: number,
): Promise<Omit<CaptureResult, keyof PageInfo>> {
  const qualities = type === 'png' ? [undefined] : JPEG_STEPS;
  for (let scale = maxScale; ; scale /= 2) {
    let width = 0;
    for (const quality of qualities) {
      const options = { type, scale, ...(quality !== undefined && { quality }) };
      const bytes = await method.captureArea(area, position, options);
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
