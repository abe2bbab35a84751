import type { PageMessage } from './bridge-channel.ts';
import {
  type ConnectedPage,
  connectPrivateWorld,
  parsePageMessage,
  runInContext,
} from './documents.ts';
import { evaluateInPage } from './evaluate.ts';
import type { ProtocolSession } from './protocol.ts';
import type { View } from './view.ts';

/** Frames of a page that share a process. */
export interface FrameProcess {
  readonly session: ProtocolSession;
  /** Outermost frame in this process. In the page's own process, it is the page's main frame. */
  readonly frameId: string;
  /** Process of the frame or page that contains `frameId`. Undefined for the page's own process. */
  readonly parent: FrameProcess | undefined;
  /** True if `frameId` already showed a document when the process was found. */
  readonly isLoaded: boolean;
}

/** Passes on what the private scripts in frames report, as `followDocuments` does for the page. */
export function handleFrameMessages(
  view: View,
  frames: FrameProcess,
  onMessage: (message: PageMessage, frame: ConnectedPage) => void,
): void {
  const { session } = frames;
  const pages = new Map<string, ConnectedPage & { readonly contextId: number }>();
  const leave = (frameId: string) => {
    const page = pages.get(frameId);
    pages.delete(frameId);
    if (page) onMessage({ type: 'keyboard', report: { type: 'gone' } }, page);
  };
  const leaveAll = () => {
    for (const frameId of [...pages.keys()]) leave(frameId);
  };
  const connect = async (id: string) => {
    leave(id);
    const contextId = await connectPrivateWorld(session, id).catch(() => undefined);
    if (contextId === undefined) return;
    const run = (expression: string) =>
      runInContext(session, contextId, expression).catch(() => {});
    pages.set(id, { view, isFrame: true, contextId, run });
    void run('connect()');
  };
  session.on('Page.frameNavigated', ({ frame: { id } }) => {
    if (id !== frames.frameId || frames.parent) void connect(id);
    // The page's own messages are handled by `followDocuments`. The browser does not report that its
    // previous frames are gone, and the next page can reuse their context IDs.
    else leaveAll();
  });
  if (frames.isLoaded) void connect(frames.frameId);
  session.on('Page.frameDetached', ({ frameId }) => leave(frameId));
  void session.ended.then(leaveAll);
  session.on('Runtime.bindingCalled', async ({ executionContextId, payload }) => {
    const [frameId, page] =
      [...pages].find(([, { contextId }]) => contextId === executionContextId) ?? [];
    if (frameId === undefined || !page) return;
    const message = parsePageMessage(payload);
    if (message.type !== 'context-menu') return onMessage(message, page);
    const { target } = message;
    // The frame may have been removed meanwhile.
    const position = await positionOf(frames, frameId).catch(() => undefined);
    if (!position) return;
    const x = target.x + position.x;
    const y = target.y + position.y;
    // Pictures in frames cannot be copied.
    onMessage({ type: 'context-menu', target: { ...target, image: undefined, x, y } }, page);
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
