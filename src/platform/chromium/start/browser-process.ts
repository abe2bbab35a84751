import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { describeError } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../../common/signal.ts';
import type { ProcessLoss } from '../../platform.ts';
import { ProtocolConnection } from '../protocol.ts';
import { deleteCrashReports } from './browser-environment.ts';
import { type BrowserSwitchesOptions, browserSwitches } from './browser-switches.ts';
import type { BrowserSystem } from './browser-systems.ts';
import { recordBrowserProcess } from './other-browsers.ts';
import { isNetworkLoss, parseGraphicsLoss } from './process-loss.ts';

export interface BrowserProcessOptions extends BrowserSwitchesOptions {
  readonly executable: string;
  readonly system: BrowserSystem;
  readonly environment: NodeJS.ProcessEnv;
  /** Kills the browser, also while it is still starting. */
  readonly cancel: AbortSignal;
  readonly log: Log;
}

export interface BrowserProcess {
  readonly executable: string;
  readonly connection: ProtocolConnection;
  /** Fires when the process has ended, for any reason. */
  readonly ended: AbortSignal;
  /** Returns the exit code, or null if the process runs or was killed. */
  exitCode(): number | null;
  /** Returns the end of what the browser has written to its error output. */
  errorOutput(): string;
  /** Returns true if the user has quit the browser itself, where the system offers that. */
  wasQuit(): boolean;
  onGraphicsLost(listener: (loss: ProcessLoss) => void): Unsubscribe;
  /** Calls the listener when the browser has replaced its crashed network process. */
  onNetworkLost(listener: () => void): Unsubscribe;
  stop(): Promise<void>;
}

/**
 * The browser saves the cookies of the last half minute only when it ends. On a busy computer that
 * takes long.
 */
const STOP_TIMEOUT_MS = 10_000;
const MAX_ERROR_OUTPUT = 10_000;
/**
 * Matches the browser's message if a policy forbids its connection with the app. It may go on
 * running, but never responds.
 */
export const CONNECTION_FORBIDDEN = /DevTools remote debugging is disallowed by the system admin/;

/** Starts the browser's process, which may end at once. */
export function launchBrowser(options: BrowserProcessOptions): BrowserProcess {
  const { profileDirectory, system } = options;
  // In a process group of its own, so that Ctrl+C in a terminal only reaches the app.
  const child = spawn(options.executable, browserSwitches(options), {
    detached: system.hasProcessGroups,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: options.environment,
  });
  if (child.pid !== undefined) recordBrowserProcess(profileDirectory, child.pid);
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
    errorOutput = (errorOutput + text).slice(-MAX_ERROR_OUTPUT);
  });
  createInterface({ input: errors }).on('line', (line) => {
    const loss = parseGraphicsLoss(line, system);
    if (loss) graphicsLost.emit(loss);
    else if (isNetworkLoss(line)) networkLost.emit();
    else if (CONNECTION_FORBIDDEN.test(line)) kill();
  });
  const endController = new AbortController();
  /** True if the app has asked the browser to end. */
  let isStopping = false;
  let wasQuit = false;
  const kill = () => {
    isStopping = true;
    killWithHelpers(child, system);
  };
  options.cancel.addEventListener('abort', kill);
  const finish = () => {
    options.cancel.removeEventListener('abort', kill);
    kill();
    deleteCrashReports(profileDirectory);
    endController.abort(new Error('The browser is gone.'));
    connection.close();
  };
  child.once('exit', (code, signal) => {
    if (!isStopping) {
      // A browser that never responded has found another one on its profile.
      wasQuit = code === 0 && system.canQuitBrowser && connection.hasResponded;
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
    executable: options.executable,
    connection,
    ended: endController.signal,
    exitCode: () => child.exitCode,
    errorOutput: () => errorOutput.trim(),
    wasQuit: () => wasQuit,
    onGraphicsLost: graphicsLost.subscribe,
    onNetworkLost: networkLost.subscribe,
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

function killWithHelpers(child: ChildProcess, system: BrowserSystem): void {
  if (child.pid === undefined) return;
  try {
    if (system.hasProcessGroups) process.kill(-child.pid, 'SIGKILL');
    else child.kill('SIGKILL');
  } catch {
    // The process has already ended.
  }
}
