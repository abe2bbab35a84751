import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { windowGround } from '../../common/brand.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type {
  Bounds,
  DesktopWindow,
  MessageOptions,
  PageRequestHandler,
  PageRequests,
  Platform,
  SystemName,
  Theme,
  WindowOptions,
} from '../platform.ts';
import { type BrowserProcess, startBrowserProcess } from './browser-process.ts';
import type { ShellLook } from './shell-channel.ts';
import {
  SHELL_ORIGIN,
  SHELL_PERMISSIONS,
  type ShellServer,
  startShellServer,
} from './shell-server.ts';
import { createShellWindows, type ShellWindow } from './shell-window.ts';
import { followTargets } from './targets.ts';
import { createTheme } from './theme.ts';
import { createWindow, type OwnedWindow } from './window.ts';

export interface BrowserHostOptions {
  readonly executable: string;
  readonly profileDirectory: string;
  readonly headless: boolean;
  readonly extraArguments: readonly string[];
  readonly presentedSystem: SystemName;
  /** Of the window and of the application's entry in the system. */
  readonly name: string;
  /** Such as "zh-CN". Absent: the system's. */
  readonly language?: string | undefined;
  /** A PNG picture of 256 pixels or more. */
  readonly iconPath: string;
  /** The files that "file:" addresses may name. */
  readonly ownPagesDirectory: string;
  readonly log: Log;
}

/** Everything of the platform that stands on the browser. */
export interface BrowserHost {
  /** Brings the browser up; again after its loss. Work areas and theme are known then. */
  start(): Promise<void>;
  /** Ends the browser and every window with it, without asking anybody. */
  stop(): Promise<void>;
  /** The browser ended by itself, and every window with it, without their "closed". */
  onLost(listener: () => void): Unsubscribe;

  createWindow(options: WindowOptions): DesktopWindow;
  /** The windows that are not closed yet. */
  windows(): readonly DesktopWindow[];
  /** The last window was closed, by a person or by the app; not on a loss or a stop. */
  onAllWindowsClosed(listener: () => void): Unsubscribe;

  workAreas(): readonly Bounds[];
  /** Usable before `start`, like `pageRequests`. */
  readonly theme: Theme;
  readonly pageRequests: PageRequests;
  readonly clipboard: Platform['clipboard'];
  /** Answers the chosen button's index. */
  showMessage(options: MessageOptions, owner?: DesktopWindow): Promise<number>;
}

const START_LIMIT = 90_000;

/** The ground of the app's own pages, so that nothing flashes before the first of them. */
function ownLook(dark: boolean): ShellLook {
  return { dark, background: windowGround(dark) };
}

/** What exists between a start of the browser and its end. */
interface Run {
  readonly process: BrowserProcess;
  readonly open: () => Promise<ShellWindow>;
  /** Opened ahead, for the first window or for a message without one. */
  spare: Promise<ShellWindow> | undefined;
}

export function createBrowserHost(options: BrowserHostOptions): BrowserHost {
  const { log } = options;
  const onListenerError = (error: unknown) =>
    log(`[platform] a listener failed: ${describeError(error)}`);
  const { theme, learnSystem } = createTheme(onListenerError);
  const lost = createSignal<[]>(onListenerError);
  const allClosed = createSignal<[]>(onListenerError);
  const handlers = new Map<string, PageRequestHandler>();
  const windows = new Set<OwnedWindow>();
  const titleBar = options.presentedSystem === 'linux';
  const script = (name: string) =>
    readFileSync(join(options.ownPagesDirectory, 'platform', `${name}.js`), 'utf8');
  const scripts = { privateWorld: script('private-world'), pageWorld: script('page-world') };
  const shellScript = script('shell');

  let server: ShellServer | undefined;
  let starting: { readonly cancel: () => void; readonly over: Promise<void> } | undefined;
  let run: Run | undefined;
  let workAreas: readonly Bounds[] = [];

  function start(): Promise<void> {
    const cancelling = new AbortController();
    const cancel = () => cancelling.abort(new Error('The browser did not start.'));
    const limit = setTimeout(cancel, START_LIMIT);
    const started = startBrowser(cancelling.signal).finally(() => {
      clearTimeout(limit);
      starting = undefined;
    });
    // Whatever of it is already there must not outlive the attempt.
    starting = { cancel, over: started.catch(cancel) };
    return started;
  }

  async function startBrowser(cancel: AbortSignal): Promise<void> {
    server ??= await startShellServer({ ...options, firstLook: () => ownLook(theme.dark) });
    run = await startBrowserProcess({ ...options, shellPort: server.port, cancel }, begin);
  }

  async function begin(process: BrowserProcess): Promise<Run> {
    const { browser } = process.connection;
    process.ended.addEventListener('abort', () => {
      if (run?.process !== process) return;
      endRun();
      lost.emit();
    });
    for (const name of SHELL_PERMISSIONS) {
      browser.tell('Browser.setPermission', {
        permission: { name },
        setting: 'granted',
        origin: SHELL_ORIGIN,
      });
    }
    const targets = followTargets(browser);
    const { name } = options;
    const shellWindows = createShellWindows({ process, targets, shellScript, name, titleBar });
    const open = async () => {
      const window = await shellWindows.open();
      // The page of a window without its shell has nowhere to be.
      window.shell.on('Inspector.targetCrashed', () => void process.stop());
      window.onEvent((event) => {
        if (event.type === 'system-theme') learnSystem(event.dark);
        else if (event.type === 'work-areas') workAreas = event.areas;
      });
      return window;
    };
    const window = await open();
    learnSystem(window.systemDark());
    workAreas = await window.call('workAreas');
    return { process, open, spare: Promise.resolve(window) };
  }

  function endRun(): void {
    run = undefined;
    const ended = [...windows];
    windows.clear();
    for (const window of ended) window.end();
  }

  function requireRun(): Run {
    if (run) return run;
    throw new Error('The browser is not running.');
  }

  function takeWindow(): Promise<ShellWindow> {
    const current = requireRun();
    const opening = current.spare ?? current.open();
    current.spare = undefined;
    return opening;
  }

  async function showMessage(message: MessageOptions, owner?: DesktopWindow): Promise<number> {
    const owned = [...windows].find(({ window }) => (owner ? window === owner : window.visible));
    if (!owned) return showMessageAlone(message);
    // A message that nobody sees is never answered.
    owned.window.show();
    const shell = await owned.opening;
    return shell.call('showMessage', message).catch(() => message.cancelIndex);
  }

  async function showMessageAlone(message: MessageOptions): Promise<number> {
    const { browser } = requireRun().process.connection;
    const opening = takeWindow();
    try {
      return await (await opening).call('showMessageAlone', message, ownLook(theme.dark));
    } catch {
      // Closed by the person, at whatever point.
      return message.cancelIndex;
    } finally {
      opening.then(
        ({ targetId }) => browser.tell('Target.closeTarget', { targetId }),
        () => {},
      );
    }
  }

  return Object.freeze({
    start,
    async stop() {
      starting?.cancel();
      await starting?.over;
      const process = run?.process;
      endRun();
      server?.close();
      server = undefined;
      await process?.stop();
    },
    onLost: lost.subscribe,

    createWindow(windowOptions: WindowOptions): DesktopWindow {
      const { browser } = requireRun().process.connection;
      const owned = createWindow({
        opening: takeWindow(),
        browser,
        theme,
        options: windowOptions,
        scripts,
        movesWindow: !titleBar,
        ownPagesDirectory: options.ownPagesDirectory,
        handlerOf: (channel) => handlers.get(channel),
        onClosed() {
          windows.delete(owned);
          if (windows.size === 0) allClosed.emit();
        },
        log,
      });
      windows.add(owned);
      return owned.window;
    },
    windows: () => [...windows].map(({ window }) => window),
    onAllWindowsClosed: allClosed.subscribe,

    workAreas: () => workAreas,
    theme,
    pageRequests: Object.freeze({
      handle: (channel: string, handler: PageRequestHandler) => void handlers.set(channel, handler),
    }),
    clipboard: Object.freeze({
      async writeText(text: string) {
        const [owned] = windows;
        if (!owned) throw new Error('Only an open window can write to the clipboard.');
        await (await owned.opening).call('writeClipboard', text);
      },
    }),
    showMessage,
  });
}
