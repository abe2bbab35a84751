import type { PageMessage } from './bridge-channel.ts';
import { connectPrivateWorld, parsePageMessage } from './documents.ts';
import { evaluateInPage } from './evaluate.ts';
import type { ProtocolSession } from './protocol.ts';

/** The frames of a page that share a process. */
export interface FrameProcess {
  readonly session: ProtocolSession;
  /** Around all others there: the page itself, or a frame in another process. */
  readonly frameId: string;
  readonly around: FrameProcess | undefined;
}

/** What a person wants of the app in a frame is told by our script there, just as by that of the page. */
export function handleFrameMessages(
  frames: FrameProcess,
  hear: (message: PageMessage) => void,
): void {
  const { session } = frames;
  const worlds = new Map<string, number>();
  session.on('Page.frameNavigated', async ({ frame: { id } }) => {
    // The page has its own way.
    if (id === frames.frameId && !frames.around) return;
    const world = await connectPrivateWorld(session, id).catch(() => undefined);
    if (world === undefined) return;
    worlds.set(id, world);
    session.tell('Runtime.evaluate', { contextId: world, expression: 'connect()' });
  });
  session.on('Page.frameDetached', ({ frameId }) => void worlds.delete(frameId));
  session.on('Runtime.bindingCalled', async ({ executionContextId, payload }) => {
    const [frameId] = [...worlds].find(([, world]) => world === executionContextId) ?? [];
    if (frameId === undefined) return;
    const message = parsePageMessage(payload);
    if (message.type !== 'context-menu') return hear(message);
    const { target } = message;
    // It may have gone from under the pointer.
    const place = await placeOf(frames, frameId).catch(() => undefined);
    if (!place) return;
    const x = target.x + place.x;
    const y = target.y + place.y;
    // A picture is looked for in the page alone.
    hear({ type: 'context-menu', target: { ...target, image: undefined, x, y } });
  });
}

/** From the top left of the page, in device pixels. */
async function placeOf(
  { session, frameId: outermost, around }: FrameProcess,
  frameId: string,
): Promise<{ readonly x: number; readonly y: number }> {
  if (frameId === outermost) return around ? placeOf(around, frameId) : { x: 0, y: 0 };
  const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId });
  const { model } = await session.send('DOM.getBoxModel', { backendNodeId });
  const [left = 0, top = 0] = model.content;
  const scale = await evaluateInPage<number>(session, 'devicePixelRatio');
  const { x, y } = around ? await placeOf(around, outermost) : { x: 0, y: 0 };
  return { x: x + left * scale, y: y + top * scale };
}
