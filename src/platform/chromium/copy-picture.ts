import { evaluateInPage } from './evaluate.ts';
import type { View } from './view.ts';

/** Answers the picture in the page at that place; of one that is read by nobody else, its address. */
const FIND = `(x, y) => {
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

/** The clipboard takes one kind of pictures. */
const COPY = `async (address) => {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  const canvas = new OffscreenCanvas(picture.naturalWidth, picture.naturalHeight);
  canvas.getContext('2d').drawImage(picture, 0, 0);
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })]);
}`;

/** Puts the picture that a page shows at that place on the clipboard, in its own size. */
export async function copyPictureAt(
  { session, frameId }: View,
  { x, y }: { readonly x: number; readonly y: number },
  /** In a page that may use the clipboard. */
  runScript: (expression: string) => Promise<unknown>,
): Promise<void> {
  const found = String(await evaluateInPage<unknown>(session, `(${FIND})(${x}, ${y})`));
  const address = found.startsWith('data:') ? found : await read(found);
  await runScript(`(${COPY})(${JSON.stringify(address)})`);

  /** As the page has got it: asked for again, it could be another one. */
  async function read(url: string): Promise<string> {
    const { content } = await session.send('Page.getResourceContent', { frameId, url });
    // Only drawings are written as text, and the browser has to be told of those alone.
    const drawing = Buffer.from(content.slice(0, 8), 'base64')
      .toString()
      .trimStart()
      .startsWith('<');
    return `data:image/${drawing ? 'svg+xml' : 'png'};base64,${content}`;
  }
}
