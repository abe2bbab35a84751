import type { PageMessage, Shortcuts } from './bridge-channel.ts';
import { addPrivateScript, runInPrivateWorlds, UNTRUSTED_PAGE_OPTIONS } from './documents.ts';
import { type FrameProcess, handleFrameMessages } from './frame-commands.ts';
import type { ProtocolConnection, ProtocolSession } from './protocol.ts';
import type { View } from './view.ts';

const WINDOW_REQUEST_LIMIT = 20;

/** Any frame, whatever site it shows, would get the page's permission for notifications. */
const NO_NOTIFICATIONS = 'if (window !== top) delete globalThis.Notification';

/**
 * Restricts the frames of a page. They cannot show notifications or use the browser's shortcuts,
 * and they may only open a new window after a click in them.
 */
export interface Frames {
  readonly installed: Promise<unknown>;
  /**
   * Returns true if the page, or a frame after a click, has just requested a new window with this
   * address. The browser's request for the window itself does not say where it comes from.
   */
  mayOpen(address: string): boolean;
  /**
   * Runs code next to the private script in all current and later frames. Replaces the code of the
   * last call.
   */
  run(source: string): void;
  /** Returns true if the frame belongs to the page and shares its process. */
  has(frameId: string): boolean;
}

export function followFrames(
  connection: ProtocolConnection,
  { session: page, frameId }: View,
  privateWorld: string,
  /** Present for a page of the app: handles its shortcuts and messages from frames. */
  appPage?: {
    readonly shortcuts: Shortcuts | undefined;
    readonly onMessage: (message: PageMessage) => void;
  },
): Frames {
  const options = appPage
    ? { ...UNTRUSTED_PAGE_OPTIONS, isAppPage: true, shortcuts: appPage.shortcuts }
    : UNTRUSTED_PAGE_OPTIONS;
  const inPage = new Set<string>();
  page.on('Page.frameAttached', ({ frameId }) => inPage.add(frameId));
  // This event also comes when the frame moves to a process of its own.
  page.on('Page.frameDetached', ({ frameId }) => inPage.delete(frameId));
  /** ID of the latest script in each process. */
  const scripts = new Map<ProtocolSession, Promise<string>>([[page, Promise.resolve('')]]);
  let latest: string | undefined;
  const windowRequests: { readonly url: string; readonly allowed: boolean }[] = [];

  function run(session: ProtocolSession, source: string): void {
    const before = scripts.get(session);
    const script = runInPrivateWorlds(session, source);
    scripts.set(session, script);
    Promise.all([before, script]).then(
      ([identifier]) => {
        if (identifier) session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier });
      },
      // The process has ended.
      () => scripts.delete(session),
    );
  }

  /**
   * Restricts the frames in one process. The browser pauses a frame in a new process until this is
   * done.
   */
  function follow(frames: FrameProcess): Promise<unknown> {
    const { session } = frames;
    if (appPage) handleFrameMessages(frames, appPage.onMessage);
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      windowRequests.push({ url, allowed: session === page || userGesture });
      if (windowRequests.length > WINDOW_REQUEST_LIMIT) windowRequests.shift();
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const frame = connection.join(sessionId);
      follow({ session: frame, frameId: targetInfo.targetId, parent: frames }).catch(() => {});
      // The page's own script only runs in the page's process.
      addPrivateScript(frame, privateWorld, options).catch(() => {});
      scripts.set(frame, Promise.resolve(''));
      void frame.ended.then(() => scripts.delete(frame));
      if (latest !== undefined) run(frame, latest);
      frame.tell('Page.enable');
      frame.tell('Runtime.runIfWaitingForDebugger');
    });
    return Promise.all([
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: NO_NOTIFICATIONS,
        runImmediately: true,
      }),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ]);
  }

  return {
    installed: follow({ session: page, frameId, parent: undefined }),
    run(source) {
      latest = source;
      for (const session of scripts.keys()) run(session, source);
    },
    has: (frameId) => inPage.has(frameId),
    mayOpen(address) {
      const index = windowRequests.findIndex(({ url }) => url === address);
      const [entry] = index < 0 ? [] : windowRequests.splice(index, 1);
      return entry?.allowed ?? false;
    },
  };
}
