import type { PageMessage, Shortcuts } from './bridge-channel.ts';
import {
  addPrivateScript,
  type ConnectedPage,
  runInPrivateWorlds,
  UNTRUSTED_PAGE_OPTIONS,
} from './documents.ts';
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
   * Runs code next to the private script in the page and all its frames, now and whenever one of
   * them shows another document. Replaces the code that was last run for the same purpose.
   */
  run(purpose: 'clipboard' | 'keyboard', source: string): Promise<void>;
  /** Lets the page and its frames behave as if they had the focus, wherever it is. */
  emulateFocus(isEmulated: boolean): void;
  /** Returns true if the frame belongs to the page and shares its process. */
  has(frameId: string): boolean;
}

export function followFrames(
  connection: ProtocolConnection,
  view: View,
  privateWorld: string,
  {
    appPage,
    onMessage,
  }: {
    /** Present for a page of the app, whose frames handle its shortcuts, too. */
    readonly appPage?: { readonly shortcuts: Shortcuts | undefined };
    readonly onMessage: (message: PageMessage, frame: ConnectedPage) => void;
  },
): Frames {
  const { session: page, frameId } = view;
  const options = appPage
    ? { ...UNTRUSTED_PAGE_OPTIONS, isAppPage: true, shortcuts: appPage.shortcuts }
    : UNTRUSTED_PAGE_OPTIONS;
  const inPage = new Set<string>();
  page.on('Page.frameAttached', ({ frameId }) => inPage.add(frameId));
  // This event also comes when the frame moves to a process of its own.
  page.on('Page.frameDetached', ({ frameId }) => inPage.delete(frameId));
  /** IDs of the latest scripts in each process. */
  const scripts = new Map<ProtocolSession, Map<string, Promise<string>>>([[page, new Map()]]);
  const sources = new Map<string, string>();
  let isEmulated = false;
  const windowRequests: { readonly url: string; readonly allowed: boolean }[] = [];

  async function run(session: ProtocolSession, purpose: string, source: string): Promise<void> {
    const own = scripts.get(session);
    const before = own?.get(purpose);
    const script = runInPrivateWorlds(session, source);
    own?.set(purpose, script);
    try {
      const [identifier] = await Promise.all([before, script]);
      if (identifier) session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier });
    } catch {
      // The process has ended.
      scripts.delete(session);
    }
  }

  /**
   * Restricts the frames in one process. The browser pauses a frame in a new process until this is
   * done.
   */
  function follow(frames: FrameProcess): Promise<unknown> {
    const { session } = frames;
    handleFrameMessages(view, frames, onMessage);
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      windowRequests.push({ url, allowed: session === page || userGesture });
      if (windowRequests.length > WINDOW_REQUEST_LIMIT) windowRequests.shift();
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const frame = connection.join(sessionId);
      // The browser only reports a sandboxed frame with `srcdoc` when its document is there.
      const isLoaded = targetInfo.url !== '';
      const own = { session: frame, frameId: targetInfo.targetId, parent: frames, isLoaded };
      follow(own).catch(() => {});
      // The page's own script only runs in the page's process.
      addPrivateScript(frame, privateWorld, options, isLoaded).catch(() => {});
      scripts.set(frame, new Map());
      void frame.ended.then(() => scripts.delete(frame));
      for (const [purpose, source] of sources) void run(frame, purpose, source);
      if (isEmulated) frame.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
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
    installed: follow({ session: page, frameId, parent: undefined, isLoaded: false }),
    async run(purpose, source) {
      sources.set(purpose, source);
      await Promise.all([...scripts.keys()].map((session) => run(session, purpose, source)));
    },
    emulateFocus(enabled) {
      isEmulated = enabled;
      for (const session of scripts.keys())
        session.tell('Emulation.setFocusEmulationEnabled', { enabled });
    },
    has: (frameId) => inPage.has(frameId),
    mayOpen(address) {
      const index = windowRequests.findIndex(({ url }) => url === address);
      const [entry] = index < 0 ? [] : windowRequests.splice(index, 1);
      return entry?.allowed ?? false;
    },
  };
}
