import { evaluateInPage } from './evaluate.ts';
import type { View } from './view.ts';

/** Returns the picture at a point as a data URL, or its address if it comes from another origin. */
const FIND_PICTURE = `(x, y) => {
  const picture = document.elementsFromPoint(x, y).find(
    (element) => element instanceof HTMLImageElement || element instanceof HTMLCanvasElement,
  );
  const canvas = document.createElement('canvas');
  canvas.width = picture.naturalWidth ?? picture.width;
  canvas.height = picture.naturalHeight ?? picture.height;
  canvas.getContext('2d').drawImage(picture, 0, 0);
  try {
    return canvas.toDataURL();
  } catch {
    return picture.currentSrc;
  }
}`;

/** Converts the picture to PNG, the only image type that the clipboard accepts. */
const COPY_TO_CLIPBOARD = `async (address) => {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  const canvas = new OffscreenCanvas(picture.naturalWidth, picture.naturalHeight);
  canvas.getContext('2d').drawImage(picture, 0, 0);
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })]);
}`;

/** Copies the picture at this point of a page to the clipboard, in its original size. */
export async function copyPictureAt(
  { session, frameId }: View,
  { x, y }: { readonly x: number; readonly y: number },
  /** Runs a script in a page that may use the clipboard. */
  runScript: (expression: string) => Promise<unknown>,
): Promise<void> {
  const found = String(await evaluateInPage<unknown>(session, `(${FIND_PICTURE})(${x}, ${y})`));
  const address = found.startsWith('data:') ? found : await readResource(found);
  await runScript(`(${COPY_TO_CLIPBOARD})(${JSON.stringify(address)})`);

  /** Reads the picture from the page's memory. The server could send another one this time. */
  async function readResource(url: string): Promise<string> {
    const { content } = await session.send('Page.getResourceContent', { frameId, url });
    // SVG is the only text format, and the only one whose type the browser does not detect.
    const isSvg = Buffer.from(content.slice(0, 8), 'base64').toString().trimStart().startsWith('<');
    return `data:image/${isSvg ? 'svg+xml' : 'png'};base64,${content}`;
  }
}
