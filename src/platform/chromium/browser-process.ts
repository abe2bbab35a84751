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
import { browserFailed, dataFolderUnusable, StartProblem } from '../start-problem.ts';
import { removeDesktopIcon } from './desktop-icon.ts';
import { prepareFirstWindow } from './first-window.ts';
import { endOtherBrowsers, recordBrowserProcess } from './orphaned-browser.ts';
import { OUTER_HOST, OWN_PAGE_HOST } from './outer-server.ts';
import { isNetworkLoss, parseGraphicsLoss } from './process-loss.ts';
import { removeForeignLock } from './profile-lock.ts';
import { ProtocolConnection } from './protocol.ts';

export interface BrowserProcessOptions {
  readonly executable: string;
  readonly profileDirectory: string;
  readonly headless: boolean;
  readonly extraArguments: readonly string[];
  readonly language?: string | undefined;
  readonly graphicsLevel: () => GraphicsLevel;
  readonly outerPort: number;
  /** Ends the browser at once, at whatever point of its start it is. */
  readonly cancel: AbortSignal;
  readonly log: Log;
}

export interface BrowserProcess {
  readonly connection: ProtocolConnection;
  /** Fires when the process has ended, whoever ended it. */
  readonly ended: AbortSignal;
  onGraphicsLost(listener: (loss: ProcessLoss) => void): Unsubscribe;
  /** Another one has taken its place. */
  onNetworkLost(listener: () => void): Unsubscribe;
  stop(): Promise<void>;
}

/** What each level adds to the browser's command line. */
const GRAPHICS_SWITCHES: Readonly<Record<GraphicsLevel, readonly string[]>> = {
  default: [],
  'sandbox-disabled': ['--disable-gpu-sandbox'],
  'gpu-disabled': ['--disable-gpu-sandbox', '--disable-gpu', '--disable-gpu-compositing'],
};

/** The browser writes the logins of the last half minute only now; on a busy computer that takes long. */
const STOP_LIMIT = 10_000;
const HAND_OVER_LIMIT = 20_000;
/** With less of it on the disk, the browser starts and never opens a window. */
const LEAST_ROOM = 8 * 1024 * 1024;
/** How a browser ends that finds another one on its profile: it hands over to it, or cannot. */
const PROFILE_TAKEN = [0, 21];

/** Starts the browser for its first work, and answers what that came to. */
export async function startBrowserProcess<Result>(
  options: BrowserProcessOptions,
  begin: (process: BrowserProcess) => Promise<Result>,
): Promise<Result> {
  await endOtherBrowsers(options.profileDirectory);
  const giveUpAt = Date.now() + HAND_OVER_LIMIT;
  for (;;) {
    removeForeignLock(options.profileDirectory);
    options.cancel.throwIfAborted();
    const attempt = launch(options);
    try {
      return await begin(attempt);
    } catch (error) {
      // The browser of a run that crashed can hold the profile a moment longer.
      const taken = PROFILE_TAKEN.includes(attempt.exitCode() ?? -1);
      if (!taken || options.cancel.aborted || Date.now() > giveUpAt) {
        const reason = attempt.ended.aborted ? attempt.lastWords() : describeError(error);
        throw new StartProblem(browserFailed, reason);
      }
      await sleep(200);
    }
  }
}

function launch(options: BrowserProcessOptions) {
  const env = prepareProfile(options);
  // A process group of its own: Ctrl+C in a terminal reaches only the app.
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

  let lastWords = '';
  errors.setEncoding('utf8').on('data', (text: string) => {
    lastWords = (lastWords + text).slice(-1000);
  });
  createInterface({ input: errors }).on('line', (line) => {
    const loss = parseGraphicsLoss(line);
    if (loss) graphicsLost.emit(loss);
    else if (isNetworkLoss(line)) networkLost.emit();
  });
  const end = new AbortController();
  /** Somebody here wants it to end. */
  let ending = false;
  const kill = () => {
    ending = true;
    killGroup(child);
  };
  options.cancel.addEventListener('abort', kill);
  const finish = () => {
    options.cancel.removeEventListener('abort', kill);
    kill();
    forgetCrashes(options.profileDirectory);
    end.abort(new Error('The browser is gone.'));
    connection.close();
  };
  child.once('exit', (code, signal) => {
    if (!ending) {
      const [last = ''] = lastWords.trim().split('\n').slice(-1);
      options.log(`[platform] the browser ended by itself (${signal ?? `code ${code}`}) ${last}`);
    }
    finish();
  });
  child.once('error', (error) => {
    lastWords = error.message;
    finish();
  });

  return {
    connection,
    ended: end.signal,
    onGraphicsLost: graphicsLost.subscribe,
    onNetworkLost: networkLost.subscribe,
    exitCode: () => child.exitCode,
    lastWords: () => lastWords.trim(),
    async stop() {
      if (end.signal.aborted) return;
      ending = true;
      const ended = once(end.signal, 'abort');
      connection.browser.tell('Browser.close');
      const limit = setTimeout(kill, STOP_LIMIT);
      await ended;
      clearTimeout(limit);
    },
  };
}

/** Answers the environment that goes with it. */
function prepareProfile(options: BrowserProcessOptions): NodeJS.ProcessEnv {
  const { profileDirectory } = options;
  try {
    prepareFirstWindow(profileDirectory);
    forgetCrashes(profileDirectory);
    // Earlier versions of the app left it there.
    removeDesktopIcon();
    if (freeBytesOf(statfsSync(profileDirectory)) < LEAST_ROOM) {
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
    // The whole group has ended already.
  }
}

function browserArguments(options: BrowserProcessOptions): readonly string[] {
  const { language } = options;
  const root = process.getuid?.() === 0;
  return joinLists([
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileDirectory}`,
    `--host-resolver-rules=${[OUTER_HOST, OWN_PAGE_HOST]
      .map((host) => `MAP ${host}:80 127.0.0.1:${options.outerPort}`)
      .join()}`,
    // Isolated apps may hold views; the last two tell their page of the window's state and place.
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,DesktopPWAsAdditionalWindowingControls,DesktopPWAsAdditionalWindowingControlsOnMove,UnframedIwa',
    // All ports of this computer are one site, and only a frame with a process of its own is told from
    // the page around it.
    '--enable-features=OriginKeyedProcessesByDefault',
    // Else such a frame asks for a password in the app's own look, above its page.
    '--enable-features=SuppressDifferentOriginSubframeJSDialogs',
    // Calls between pages pass no filter. By the browser's own rule, a page of the web reaches none of this
    // computer's addresses with them; a name that leads here still passes.
    '--enable-features=LocalNetworkAccessChecksWebRTC:LocalNetworkAccessChecksWebRTCLoopbackOnly/true',
    // A load that overtakes another of the same site would wait for ever: with a document host of its
    // own it keeps the page before it from getting its data.
    '--disable-features=RenderDocument',
    // What workers without a view, and the browser itself, would ask servers for on behalf of a web
    // page passes the page's filter.
    '--disable-features=WebPayments',
    '--disable-blink-features=SharedWorker,FedCm',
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
    // The agent goes on working in pages that nobody looks at.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // What pages say that they want, and what the browser itself speaks.
    ...(language ? [`--accept-lang=${language}`, `--lang=${language}`] : []),
    // The browser's sandbox refuses root; the second flag keeps its warning off the window.
    ...(root ? ['--no-sandbox', '--test-type'] : []),
    ...(options.headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    ...GRAPHICS_SWITCHES[options.graphicsLevel()],
    ...options.extraArguments,
  ]);
}

/** Of these the browser takes only the last, so that one rule more would cost us all of ours. */
const LISTS = ['--host-resolver-rules=', '--enable-features=', '--disable-features='];

function joinLists(switches: readonly string[]): readonly string[] {
  const listOf = (text: string) => LISTS.find((name) => text.startsWith(name));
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
  return {
    ...process.env,
    PATH: `${idleTools(profileDirectory)}:${process.env.PATH}`,
    // Else they lie with the person's own browser.
    BREAKPAD_DUMP_LOCATION: crashFolder(profileDirectory),
    // The switch for the browser's own language is not heard here.
    ...(language && { LANGUAGE: language.replace('-', '_') }),
  };
}

/**
 * Of each page that crashes the browser writes down what was in its memory, passwords and all. Nobody
 * reads that, so it goes when the browser ends.
 */
function forgetCrashes(profileDirectory: string): void {
  try {
    rmSync(crashFolder(profileDirectory), { recursive: true, force: true, maxRetries: 3 });
  } catch {
    // The next start tries again.
  }
}

const crashFolder = (profileDirectory: string) => join(profileDirectory, 'crashes');

/**
 * The browser enters every installed app into the person's application menu, by the system's own
 * tools. Started from there, ours would be a window without a process. So these tools do nothing.
 */
function idleTools(profileDirectory: string): string {
  const directory = join(profileDirectory, 'idle-tools');
  mkdirSync(directory, { recursive: true });
  for (const name of ['xdg-desktop-menu', 'xdg-icon-resource']) {
    writeFileSync(join(directory, name), '#!/bin/sh\n', { mode: 0o755 });
  }
  return directory;
}
