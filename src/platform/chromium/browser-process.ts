import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { freeBytesOf } from '../../common/disk-space.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { GraphicsLevel, ProcessLoss } from '../platform.ts';
import {
  browserFailed,
  browserForbidden,
  dataFolderUnusable,
  StartProblem,
} from '../start-problem.ts';
import { removeDesktopIcon } from './desktop-icon.ts';
import { prepareFirstWindow } from './first-window.ts';
import { protectKeychainCookies } from './keychain-cookies.ts';
import { endBlockingBrowsers, endOtherBrowsers, recordBrowserProcess } from './other-browsers.ts';
import { OUTER_HOST, OWN_PAGE_HOST } from './outer-server.ts';
import { isNetworkLoss, parseGraphicsLoss } from './process-loss.ts';
import { removeForeignLock } from './profile-lock.ts';
import { ProtocolConnection } from './protocol.ts';

export interface BrowserProcessOptions {
  readonly executable: string;
  readonly profileDirectory: string;
  readonly partitionsDirectory: string;
  /** False if the browser must not ask the user to unlock the keychain. */
  readonly usesKeychain: boolean;
  readonly headless: boolean;
  readonly extraArguments: readonly string[];
  readonly language?: string | undefined;
  readonly graphicsLevel: () => GraphicsLevel;
  readonly outerPort: number;
  /** Kills the browser, also while it is still starting. */
  readonly cancel: AbortSignal;
  readonly log: Log;
}

export interface BrowserProcess {
  readonly connection: ProtocolConnection;
  /** Fires when the process has ended, for any reason. */
  readonly ended: AbortSignal;
  /**
   * Returns true if the user has quit the browser itself. Only macOS offers that, with an icon of
   * the browser next to that of the app.
   */
  wasQuit(): boolean;
  onGraphicsLost(listener: (loss: ProcessLoss) => void): Unsubscribe;
  /** Calls the listener when the browser has replaced its crashed network process. */
  onNetworkLost(listener: () => void): Unsubscribe;
  stop(): Promise<void>;
}

/** Command-line switches for each graphics level. */
const GRAPHICS_SWITCHES: Readonly<Record<GraphicsLevel, readonly string[]>> = {
  default: [],
  'sandbox-disabled': ['--disable-gpu-sandbox'],
  'gpu-disabled': ['--disable-gpu-sandbox', '--disable-gpu', '--disable-gpu-compositing'],
};

/**
 * The browser saves the cookies of the last half minute only when it ends. On a busy computer that
 * takes long.
 */
const STOP_TIMEOUT_MS = 10_000;
const PROFILE_TIMEOUT_MS = 20_000;
/** With less disk space, the browser starts but never opens a window. */
const MINIMUM_DISK_SPACE = 8 * 1024 * 1024;
/**
 * Makes the browser an X11 program, also on Wayland desktops. As a Wayland program, it stops drawing
 * while its window is covered, so that the agent cannot click there. It could not place its window or
 * bring it to the front either.
 */
const X11_SWITCH = '--ozone-platform=x11';
/** Matches the browser's message on a Wayland desktop that runs no X11 programs. */
const MISSING_X11 = /Missing X server/;
/**
 * Exit codes of a browser that finds another one on its profile, and passes its command line on or
 * fails to.
 */
const PROFILE_IN_USE = [0, 21];
/** Matches the browser's messages if a policy of the user's company forbids what the app needs. */
const FORBIDDEN = /disallowed by the system admin|blocked by policy/;

/**
 * Starts the browser, runs `begin` with it, and returns the result. Retries while a browser that is
 * just ending still uses the profile. Throws a `StartProblem` if the browser does not start.
 */
export async function startBrowserProcess<Result>(
  options: BrowserProcessOptions,
  begin: (process: BrowserProcess) => Promise<Result>,
): Promise<Result> {
  await endOtherBrowsers(options.profileDirectory);
  const deadline = Date.now() + PROFILE_TIMEOUT_MS;
  let usesX11 = Boolean(process.env.DISPLAY) && !options.headless;
  for (;;) {
    removeForeignLock(options.profileDirectory);
    options.cancel.throwIfAborted();
    const attempt = launch({
      ...options,
      extraArguments: [...(usesX11 ? [X11_SWITCH] : []), ...options.extraArguments],
    });
    try {
      return await begin(attempt);
    } catch (error) {
      if (attempt.isForbidden() || FORBIDDEN.test(describeError(error))) {
        throw new StartProblem(browserForbidden, describeError(error));
      }
      if (usesX11 && process.env.WAYLAND_DISPLAY && MISSING_X11.test(attempt.errorOutput())) {
        usesX11 = false;
        continue;
      }
      // The browser of a crashed app may need a moment to end.
      const isProfileInUse = PROFILE_IN_USE.includes(attempt.exitCode() ?? -1);
      if (!isProfileInUse || options.cancel.aborted || Date.now() > deadline) {
        const reason = attempt.ended.aborted ? attempt.errorOutput() : describeError(error);
        throw new StartProblem(browserFailed, reason);
      }
      await endBlockingBrowsers(options.profileDirectory);
      await sleep(200);
    }
  }
}

function launch(options: BrowserProcessOptions) {
  const env = prepareProfile(options);
  // In a process group of its own, so that Ctrl+C in a terminal only reaches the app.
  const child = spawn(options.executable, browserArguments(options), {
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env,
  });
  if (child.pid !== undefined) recordBrowserProcess(options.profileDirectory, child.pid);
  const [, , errors, output, input] = child.stdio as unknown as [
    null,
    null,
    Readable,
    Writable,
    Readable,
  ];
  const onListenerError = (error: unknown) =>
    options.log(`[platform] a listener failed: ${describeError(error)}`);
  const connection = new ProtocolConnection(input, output, onListenerError);
  const graphicsLost = createSignal<[ProcessLoss]>(onListenerError);
  const networkLost = createSignal<[]>(onListenerError);

  let errorOutput = '';
  errors.setEncoding('utf8').on('data', (text: string) => {
    errorOutput = (errorOutput + text).slice(-1000);
  });
  let isForbidden = false;
  createInterface({ input: errors }).on('line', (line) => {
    isForbidden ||= FORBIDDEN.test(line);
    const loss = parseGraphicsLoss(line);
    if (loss) graphicsLost.emit(loss);
    else if (isNetworkLoss(line)) networkLost.emit();
  });
  const endController = new AbortController();
  /** True if the app has asked the browser to end. */
  let isStopping = false;
  let wasQuit = false;
  const kill = () => {
    isStopping = true;
    killGroup(child);
  };
  options.cancel.addEventListener('abort', kill);
  const finish = () => {
    options.cancel.removeEventListener('abort', kill);
    kill();
    deleteCrashReports(options.profileDirectory);
    endController.abort(new Error('The browser is gone.'));
    connection.close();
  };
  child.once('exit', (code, signal) => {
    if (!isStopping) {
      wasQuit = code === 0 && process.platform === 'darwin';
      const [last = ''] = errorOutput.trim().split('\n').slice(-1);
      options.log(`[platform] the browser ended by itself (${signal ?? `code ${code}`}) ${last}`);
    }
    finish();
  });
  child.once('error', (error) => {
    errorOutput = error.message;
    finish();
  });

  return {
    connection,
    ended: endController.signal,
    wasQuit: () => wasQuit,
    onGraphicsLost: graphicsLost.subscribe,
    onNetworkLost: networkLost.subscribe,
    exitCode: () => child.exitCode,
    errorOutput: () => errorOutput.trim(),
    isForbidden: () => isForbidden,
    async stop() {
      if (endController.signal.aborted) return;
      isStopping = true;
      const ended = once(endController.signal, 'abort');
      connection.browser.tell('Browser.close');
      const limit = setTimeout(kill, STOP_TIMEOUT_MS);
      await ended;
      clearTimeout(limit);
    },
  };
}

/** Prepares the profile and returns the environment for the browser. */
function prepareProfile(options: BrowserProcessOptions): NodeJS.ProcessEnv {
  const { profileDirectory } = options;
  try {
    prepareFirstWindow(profileDirectory);
    deleteCrashReports(profileDirectory);
    // Earlier versions of the app left it there.
    removeDesktopIcon();
    protectKeychainCookies(options.partitionsDirectory, options.usesKeychain);
    if (freeBytesOf(statfsSync(profileDirectory)) < MINIMUM_DISK_SPACE) {
      throw new Error('The disk is full.');
    }
    return browserEnvironment(options);
  } catch (error) {
    throw new StartProblem(dataFolderUnusable(profileDirectory), describeError(error));
  }
}

function killGroup(child: ChildProcess): void {
  if (child.pid === undefined) return;
  try {
    if (process.platform === 'win32') child.kill('SIGKILL');
    else process.kill(-child.pid, 'SIGKILL');
  } catch {
    // The process has already ended.
  }
}

function browserArguments(options: BrowserProcessOptions): readonly string[] {
  const { language } = options;
  const isRoot = process.getuid?.() === 0;
  return joinListSwitches([
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileDirectory}`,
    `--host-resolver-rules=${[OUTER_HOST, OWN_PAGE_HOST]
      .map((host) => `MAP ${host}:80 127.0.0.1:${options.outerPort}`)
      .join()}`,
    // Only isolated web apps may contain views. The two "additional" features report the window's
    // state and position, and the last one removes its frame. Google can turn features off
    // remotely, so those that are on by default are named, too.
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame,DesktopPWAsAdditionalWindowingControls,DesktopPWAsAdditionalWindowingControlsOnMove,UnframedIwa',
    // Gives frames of other local servers a process of their own, so that they can be told from
    // their page. By default, all ports of this computer are one site.
    '--enable-features=OriginKeyedProcessesByDefault',
    // Otherwise a frame of another site could ask for a password in a dialog that looks like the
    // app's.
    '--enable-features=SuppressDifferentOriginSubframeJSDialogs',
    // WebRTC connections pass no filter. This keeps web pages from reaching this computer's
    // addresses with them, except through a host name that resolves to one.
    '--enable-features=LocalNetworkAccessChecksWebRTC:LocalNetworkAccessChecksWebRTCLoopbackOnly/true',
    // With this feature, a load that replaces another one of the same site could wait forever.
    '--disable-features=RenderDocument',
    // Shared workers, and the browser itself for these features, send requests that pass no filter
    // of the page.
    '--disable-features=WebPayments',
    '--disable-blink-features=SharedWorker,FedCm',
    // Otherwise, Google turns features on or off for some users of Chrome.
    '--disable-variations-seed-fetch',
    // On Windows, Chrome and Edge may replace their first process by one without the pipe.
    '--do-not-de-elevate',
    '--edge-skip-compat-layer-relaunch',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-quic',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    // The agent also works in pages that are not visible.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // The language that pages request, and that of the browser's own texts.
    ...(language ? [`--accept-lang=${language}`, `--lang=${language}`] : []),
    // The browser's sandbox does not work for root. The second switch hides a warning about that.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ...(options.headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    ...GRAPHICS_SWITCHES[options.graphicsLevel()],
    ...(options.usesKeychain ? [] : ['--password-store=basic']),
    ...options.extraArguments,
  ]);
}

/**
 * Switches with a list. The browser only uses the last one of each kind, so they must be joined.
 */
const LIST_SWITCHES = ['--host-resolver-rules=', '--enable-features=', '--disable-features='];

function joinListSwitches(switches: readonly string[]): readonly string[] {
  const listOf = (text: string) => LIST_SWITCHES.find((name) => text.startsWith(name));
  const groups = Map.groupBy(switches, (text) => listOf(text) ?? text);
  return [...groups].map(([name, texts]) =>
    listOf(name) ? name + texts.map((text) => text.slice(name.length)).join() : name,
  );
}

function browserEnvironment({
  profileDirectory,
  language,
}: BrowserProcessOptions): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return process.env;
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const isUnicode = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return {
    ...process.env,
    // Otherwise the browser never responds if its profile has Chinese letters in its path.
    ...(!isUnicode && { LC_ALL: 'C.UTF-8' }),
    PATH: `${createIdleTools(profileDirectory)}:${process.env.PATH}`,
    // Otherwise crash reports would go to the folder of the user's own browser.
    BREAKPAD_DUMP_LOCATION: crashFolder(profileDirectory),
    // On Linux, the browser ignores the switch for the language of its own texts.
    ...(language && { LANGUAGE: language.replace('-', '_') }),
  };
}

/**
 * Deletes the browser's crash reports. They contain the memory of crashed pages, including
 * passwords, and are never used.
 */
function deleteCrashReports(profileDirectory: string): void {
  try {
    rmSync(crashFolder(profileDirectory), { recursive: true, force: true, maxRetries: 3 });
  } catch {
    // The next start deletes them.
  }
}

const crashFolder = (profileDirectory: string) => join(profileDirectory, 'crashes');

/**
 * Creates a folder with replacements for system tools that do nothing. With the real ones, the
 * browser would add the outer page to the user's application menu, where it would open an empty
 * window.
 */
function createIdleTools(profileDirectory: string): string {
  const directory = join(profileDirectory, 'idle-tools');
  mkdirSync(directory, { recursive: true });
  for (const name of ['xdg-desktop-menu', 'xdg-icon-resource']) {
    writeFileSync(join(directory, name), '#!/bin/sh\n', { mode: 0o755 });
  }
  return directory;
}
