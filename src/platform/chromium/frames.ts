import type { PageMessage, Shortcuts } from './bridge-channel.ts';
import { addPrivateScript, runInPrivateWorlds, UNTRUSTED_PAGE_OPTIONS } from './documents.ts';
import { type FrameProcess, handleFrameMessages } from './frame-commands.ts';
import type { ProtocolConnection, ProtocolSession } from './protocol.ts';
import type { View } from './view.ts';

const REMEMBERED = 20;

/** A frame would have the permission of the page around it, whatever site it shows. */
const NO_NOTIFICATIONS = 'if (window !== top) delete globalThis.Notification';

/**
 * Keeps what the frames of a page may do below what the page may. They notify nobody, have none of the
 * browser's commands, and open a new window only when the person has just clicked in them.
 */
export interface Frames {
  readonly installed: Promise<unknown>;
  /**
   * Whether a new window may lead anywhere. The browser tells its address alone; so the account that
   * each frame gives of it, which comes first, is kept.
   */
  mayOpen(address: string): boolean;
  /** Has all frames run it beside our private script, those to come too, in the place of the one before. */
  run(source: string): void;
  /** Whether the frame is in the page, and has no process of its own. */
  has(frameId: string): boolean;
}

export function followFrames(
  connection: ProtocolConnection,
  { session: page, frameId }: View,
  privateWorld: string,
  /** For a page of the app: what the person wants of the app in one of its frames. */
  appPage?: {
    readonly shortcuts: Shortcuts | undefined;
    readonly hear: (message: PageMessage) => void;
  },
): Frames {
  const options = appPage
    ? { ...UNTRUSTED_PAGE_OPTIONS, isAppPage: true, shortcuts: appPage.shortcuts }
    : UNTRUSTED_PAGE_OPTIONS;
  const inPage = new Set<string>();
  page.on('Page.frameAttached', ({ frameId }) => inPage.add(frameId));
  // Also when it passes to a process of its own.
  page.on('Page.frameDetached', ({ frameId }) => inPage.delete(frameId));
  /** Of the latest script, in each process. */
  const scripts = new Map<ProtocolSession, Promise<string>>([[page, Promise.resolve('')]]);
  let latest: string | undefined;
  const opened: { readonly url: string; readonly allowed: boolean }[] = [];

  function run(session: ProtocolSession, source: string): void {
    const before = scripts.get(session);
    const script = runInPrivateWorlds(session, source);
    scripts.set(session, script);
    Promise.all([before, script]).then(
      ([identifier]) => {
        if (identifier) session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier });
      },
      // The process is gone.
      () => scripts.delete(session),
    );
  }

  /** Of the page, or of a frame with a process of its own; that one waits for it. */
  function follow(frames: FrameProcess): Promise<unknown> {
    const { session } = frames;
    if (appPage) handleFrameMessages(frames, appPage.hear);
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      opened.push({ url, allowed: session === page || userGesture });
      if (opened.length > REMEMBERED) opened.shift();
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const frame = connection.join(sessionId);
      follow({ session: frame, frameId: targetInfo.targetId, around: frames }).catch(() => {});
      // The page's own does not reach there.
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
    installed: follow({ session: page, frameId, around: undefined }),
    run(source) {
      latest = source;
      for (const session of scripts.keys()) run(session, source);
    },
    has: (frameId) => inPage.has(frameId),
    mayOpen(address) {
      const index = opened.findIndex(({ url }) => url === address);
      const [entry] = index < 0 ? [] : opened.splice(index, 1);
      return entry?.allowed ?? false;
    },
  };
}
