import type { PageMessage } from './bridge-channel.ts';
import { connectPrivateWorld, parsePageMessage } from './documents.ts';
import { evaluateInPage } from './evaluate.ts';
import type { ProtocolSession } from './protocol.ts';

/** Frames of a page that share a process. */
export interface FrameProcess {
  readonly session: ProtocolSession;
  /** Outermost frame in this process. In the page's own process, it is the page's main frame. */
  readonly frameId: string;
  /** Process of the frame or page that contains `frameId`. Undefined for the page's own process. */
  readonly parent: FrameProcess | undefined;
}

/** Reports the user's shortcuts and right clicks in frames, as the page does for its own. */
export function handleFrameMessages(
  frames: FrameProcess,
  onMessage: (message: PageMessage) => void,
): void {
  const { session } = frames;
  const worlds = new Map<string, number>();
  session.on('Page.frameNavigated', async ({ frame: { id } }) => {
    // The page's own messages are handled by `followDocuments`.
    if (id === frames.frameId && !frames.parent) return;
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
    if (message.type !== 'context-menu') return onMessage(message);
    const { target } = message;
    // The frame may have been removed meanwhile.
    const position = await positionOf(frames, frameId).catch(() => undefined);
    if (!position) return;
    const x = target.x + position.x;
    const y = target.y + position.y;
    // Pictures in frames cannot be copied.
    onMessage({ type: 'context-menu', target: { ...target, image: undefined, x, y } });
  });
}

/** Returns the position of the frame in the page, in device pixels. */
async function positionOf(
  { session, frameId: outermost, parent }: FrameProcess,
  frameId: string,
): Promise<{ readonly x: number; readonly y: number }> {
  if (frameId === outermost) return parent ? positionOf(parent, frameId) : { x: 0, y: 0 };
  const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId });
  const { model } = await session.send('DOM.getBoxModel', { backendNodeId });
  const [left = 0, top = 0] = model.content;
  const scale = await evaluateInPage<number>(session, 'devicePixelRatio');
  const { x, y } = parent ? await positionOf(parent, outermost) : { x: 0, y: 0 };
  return { x: x + left * scale, y: y + top * scale };
}
