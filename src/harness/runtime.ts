import { once } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { describeError } from '../common/errors.ts';
import { reserveLoopbackPort } from '../common/loopback.ts';
import { onChildEnd } from './child-end.ts';
import {
  extractFailureCause,
  extractRavkEntryFailureCause,
  formatExitCode,
} from './failure-cause.ts';
import { type HarnessProcess, type RunningHarness, stopHarnessProcess } from './harness-process.ts';
import { restrictToGateway } from './home/providers/restrict-to-gateway.ts';
import { extractLaunchToken } from './launch-line.ts';
import { createLineReader } from './line-reader.ts';
import type { HarnessLog } from './log.ts';
import { forwardNotification, type NotificationHandlers } from './notification-lines.ts';
import { endOrphanedHarness, recordHarnessProcess } from './orphaned-harness.ts';
import { parsePluginStartupFailures } from './plugin-failures.ts';
import { waitUntilReady } from './readiness.ts';
import { type HarnessServices, secretsOf } from './services.ts';
import type { EnvironmentVariables } from './shell-environment.ts';
import type {
  HarnessFailureReason,
  HarnessPhase,
  HarnessSnapshot,
  PluginStartupFailure,
} from './snapshot.ts';
import {
  buildHarnessSpawnOptions,
  buildNodeArguments,
  findMissingFile,
  type HarnessSpawnOptions,
  type InstalledHarness,
  launchPatchOverlays,
} from './spawn-options.ts';
import { removeStaleWriterLocks } from './writer-locks.ts';

/** Timeouts for starting and stopping the harness. */
const TIMEOUTS = {
  startupTimeoutMs: process.platform === 'win32' ? 180_000 : 45_000,
  /** Starts with the launch line, even if that came late. */
  launchedTimeoutMs: 30_000,
  terminateTimeoutMs: 4_000,
  killTimeoutMs: 2_000,
};

const PROGRESS_INTERVAL_MS = 5_000;
const OUTPUT_STREAMS = ['stdout', 'stderr'] as const;
type OutputStream = (typeof OUTPUT_STREAMS)[number];

const NOT_RUNNING = 'Harness is not running.';

export interface HarnessRuntimeOptions
  extends InstalledHarness,
    NotificationHandlers,
    Readonly<Partial<typeof TIMEOUTS>> {
  readonly ravkPrivatePatchPath?: string;
  readonly ravkHome: string;
  readonly log: HarnessLog;
  readonly preferredPort: number;
  /**
   * Called at every spawn, because servers start and stop, and the models depend on the signed-in
   * user.
   */
  readonly services: () => HarnessServices;
  readonly shellEnvironment: () => Promise<EnvironmentVariables>;
  /** Called immediately before every spawn. Returns false once the app is quitting. */
  readonly mayStart: () => boolean;
  readonly launchProcess: (
    executable: string,
    args: readonly string[],
    options: HarnessSpawnOptions,
  ) => HarnessProcess;
  readonly onChanged: (snapshot: HarnessSnapshot) => void;
}

/**
 * Starts, watches and stops the harness process, of which there is never more than one. Also writes
 * the log.
 */
export class HarnessRuntime {
  readonly #options: typeof TIMEOUTS & HarnessRuntimeOptions;
  readonly #log: HarnessLog;
  #phase: HarnessPhase = 'idle';
  #message = NOT_RUNNING;
  #failureReason: HarnessFailureReason | undefined;
  #launchDirectory: string | undefined;
  #url: string | undefined;
  #launchToken: string | undefined;
  #pluginFailures: readonly PluginStartupFailure[] = [];
  #launchAttempts = 0;

  /** The current harness. If it exits, it has crashed. */
  #child: RunningHarness | undefined;
  /**
   * Resolves when the last harness that was told to exit is gone. At first this is one that a
   * killed app has left behind.
   */
  #ending: Promise<void>;
  /**
   * Aborted if the starting harness finds its port taken. Undefined if no other port will be tried.
   */
  #portTaken: AbortController | undefined;
  /** Replaced at every start and stop. Aborted when it is replaced, and when the harness fails. */
  #generation = new AbortController();

  constructor(options: HarnessRuntimeOptions) {
    this.#options = { ...TIMEOUTS, ...options };
    this.#log = options.log;
    this.#ending = this.#endOrphanedHarness();
  }

  snapshot(): HarnessSnapshot {
    return {
      phase: this.#phase,
      message: this.#message,
      launchDirectory: this.#launchDirectory,
      url: this.#url,
      authToken: this.#launchToken,
      pluginFailures: this.#pluginFailures,
      failureReason: this.#failureReason,
      logs: this.#log.tail(),
    };
  }

  /** Number of starts so far, including the current one. */
  get launchAttemptId(): number {
    return this.#launchAttempts;
  }

  /**
   * Stops the current harness and starts a new one. Resolves when that is ready or has failed, or
   * when a `stop` or a newer `start` has taken over. Rejects only if a folder cannot be created.
   */
  async start(launchDirectory: string, profile = 'web'): Promise<void> {
    const signal = this.#nextGeneration();
    await this.#endCurrent(signal);
    if (signal.aborted) return;
    this.#launchAttempts += 1;
    this.#launchDirectory = launchDirectory;
    this.#pluginFailures = [];
    this.#forgetAddress();
    const missingFile = findMissingFile(this.#options);
    if (missingFile) {
      this.#setState('failed', missingFile);
      return;
    }

    const { ravkHome } = this.#options;
    // If the working folder is missing, the system reports the executable itself as missing.
    for (const folder of [ravkHome, launchDirectory]) await mkdir(folder, { recursive: true });
    for (const path of await removeStaleWriterLocks(ravkHome)) {
      this.note(`[desktop] removed stale writer lock ${path}`);
    }
    await restrictToGateway(ravkHome, profile, (line) => this.note(line));
    if (signal.aborted) return;

    const overlays = launchPatchOverlays(this.#options);
    this.note(`[desktop] starting ${new Date().toISOString()}`);
    this.note(`[desktop] launch directory ${launchDirectory}`);
    this.note(`[desktop] profile ${profile}`);
    for (const overlay of overlays) this.note(`[desktop] patch ${overlay}`);
    this.#setState('starting', 'Starting Kestrova Harness…');

    const environment = await Promise.race([
      this.#options.shellEnvironment(),
      once(signal, 'abort').then(() => undefined),
    ]);
    if (!environment || signal.aborted) return;
    const { nodeEntryPath, ravkEntryPath } = this.#options;
    await this.#startOnFreePort(signal, (port) => {
      const args = buildNodeArguments(nodeEntryPath, ravkEntryPath, port, overlays, profile);
      return this.#spawn(args, launchDirectory, environment);
    });
  }

  /** Resolves when no harness is running. None is started until the next `start`. */
  async stop(): Promise<void> {
    await this.#endCurrent(this.#nextGeneration());
  }

  /** Call instead of `start` if the harness must not run, and say why. */
  refuseLaunch(message: string): void {
    this.note(`[desktop] launch refused before Harness was started: ${message}`);
    this.#setState('failed', message, 'backup-refused');
  }

  /** Call before any other work for a launch, because the log measures time from here. */
  beginLaunch(reason: string): void {
    this.#log.startClock();
    this.note(`\n[desktop] launch requested (${reason})`);
  }

  /** Writes a line to the log of the whole app. */
  note(line: string): void {
    this.#log.write(line);
  }

  /** Resolves when all lines so far are in the log file. Rejects if they could not be written. */
  flushLog(): Promise<void> {
    return this.#log.flush();
  }

  /**
   * Returns all secrets that the app has shared with a harness so far. Nothing that leaves the app
   * may contain them.
   */
  secrets(): readonly string[] {
    this.#hideSecretsOf(this.#options.services());
    return this.#log.secrets();
  }

  #hideSecretsOf(services: HarnessServices): void {
    for (const secret of secretsOf(services)) this.#log.hide(secret);
  }

  #nextGeneration(): AbortSignal {
    this.#generation.abort();
    this.#generation = new AbortController();
    return this.#generation.signal;
  }

  async #endCurrent(signal: AbortSignal): Promise<void> {
    const wasIdle = this.#phase === 'idle';
    if (this.#child) {
      this.#end(this.#child);
      this.#setState('stopping', 'Stopping Harness…');
    }
    await this.#ending;
    // If no harness has run, there is nothing to write, and the start of the app need not wait.
    if (!wasIdle) await this.#log.flush().catch(() => undefined);
    // A failure stays visible until something new happens.
    if (signal.aborted || this.#phase === 'failed') return;
    this.#forgetAddress();
    this.#setState('idle', NOT_RUNNING);
  }

  async #endOrphanedHarness(): Promise<void> {
    const { ravkHome, terminateTimeoutMs } = this.#options;
    try {
      const found = await endOrphanedHarness(ravkHome, terminateTimeoutMs);
      if (found) this.note('[desktop] ended the Harness that an earlier run left behind');
    } catch (error) {
      this.note(`[desktop] looking for an earlier Harness failed: ${describeError(error)}`);
    }
  }

  /** Starts the harness. If another program takes its port just before, tries one other port. */
  async #startOnFreePort(
    signal: AbortSignal,
    spawn: (port: number) => RunningHarness | undefined,
  ): Promise<void> {
    const taken = new AbortController();
    const port = await this.#startOnPort(signal, spawn, taken);
    if (signal.aborted || !taken.signal.aborted) return;
    await this.#ending;
    if (signal.aborted) return;
    this.note(`[desktop] starting again: another program has taken port ${port}`);
    await this.#startOnPort(signal, spawn);
  }

  /** Resolves to the port when the harness is ready or has failed, or when `taken` is aborted. */
  async #startOnPort(
    signal: AbortSignal,
    spawn: (port: number) => RunningHarness | undefined,
    taken?: AbortController,
  ): Promise<number | undefined> {
    let port: number;
    try {
      port = await this.#choosePort();
    } catch (error) {
      if (!signal.aborted) this.#fail(`Harness could not start: ${describeError(error)}`);
      return undefined;
    }
    if (signal.aborted) return undefined;
    if (!this.#options.mayStart()) {
      await this.stop();
      return undefined;
    }
    this.#portTaken = taken;
    const child = spawn(port);
    if (!child) return undefined;
    const attempt = taken ? AbortSignal.any([signal, taken.signal]) : signal;
    await this.#awaitReadiness(child, `http://127.0.0.1:${port}`, attempt);
    return port;
  }

  async #choosePort(): Promise<number> {
    const { preferredPort } = this.#options;
    const { port, usedPreferredPort } = await reserveLoopbackPort(preferredPort);
    if (!usedPreferredPort) {
      const preferred = `http://127.0.0.1:${preferredPort}`;
      this.note(`[desktop] preferred endpoint ${preferred} is unavailable; using a temporary port`);
    }
    this.note(`[desktop] endpoint http://127.0.0.1:${port}`);
    return port;
  }

  /**
   * Ends a harness that found its port taken. Returns false if this is not the cause, or if no
   * other port will be tried.
   */
  #triesOtherPort(child: RunningHarness, cause: string | undefined): boolean {
    if (this.#phase !== 'starting' || !this.#portTaken || !cause?.includes('EADDRINUSE'))
      return false;
    this.#end(child);
    this.#forgetAddress();
    this.#portTaken.abort();
    return true;
  }

  #spawn(
    args: readonly string[],
    launchDirectory: string,
    environment: EnvironmentVariables,
  ): RunningHarness | undefined {
    const { hostExecutablePath, ravkHome, launchProcess } = this.#options;
    const { gatewayBrokerConnection, ...services } = this.#options.services();
    this.#hideSecretsOf(services);
    const settings = { ...services, gatewayBroker: gatewayBrokerConnection?.(), environment };
    const spawnOptions = buildHarnessSpawnOptions(launchDirectory, ravkHome, settings);
    let process: HarnessProcess;
    try {
      process = launchProcess(hostExecutablePath, args, spawnOptions);
    } catch (error) {
      this.note(`[desktop] launch failed: ${describeError(error)}`);
      this.#fail(`Harness could not start: ${describeError(error)}`);
      return undefined;
    }
    this.#child = { process, ended: this.#watch(process) };
    if (process.pid !== undefined) {
      recordHarnessProcess(ravkHome, process.pid).catch((error: unknown) => {
        this.note(`[desktop] the Harness process could not be noted: ${describeError(error)}`);
      });
    }
    return this.#child;
  }

  async #awaitReadiness(child: RunningHarness, url: string, signal: AbortSignal): Promise<void> {
    const { startupTimeoutMs, launchedTimeoutMs } = this.#options;
    const startedAt = performance.now();
    const progress = setInterval(() => {
      const seconds = Math.round((performance.now() - startedAt) / 1000);
      this.note(`[desktop] waiting for Harness (${seconds}s)`);
    }, PROGRESS_INTERVAL_MS);
    const ready = await waitUntilReady({
      url,
      launched: () => this.#launchToken !== undefined,
      startupTimeoutMs,
      launchedTimeoutMs,
      signal,
    });
    clearInterval(progress);
    if (signal.aborted) return;
    if (ready) {
      this.#url = url;
      this.note('[desktop] Harness is ready');
      this.#setState('ready', 'Harness is ready.');
      return;
    }
    await this.#end(child);
    // A stop or a newer start may have come while the harness was exiting.
    if (signal.aborted) return;
    const seconds = Math.round(startupTimeoutMs / 1000);
    this.#setState(
      'failed',
      `Harness did not become ready within ${seconds} seconds.`,
      'startup-timeout',
    );
  }

  /** Follows a process until it has exited. Only the current process changes the state. */
  #watch(process: HarnessProcess): Promise<void> {
    const isCurrent = () => this.#child?.process === process;
    const readers = {
      stdout: createLineReader((line) => this.#readLine('stdout', line)),
      stderr: createLineReader((line) => this.#readLine('stderr', line)),
    };
    for (const stream of OUTPUT_STREAMS) {
      process[stream].on('data', (chunk: Buffer) => {
        if (!isCurrent()) return;
        readers[stream].write(chunk);
        if (this.#phase === 'starting') this.#rejectFailedEntry();
      });
    }
    process.once('spawn', () => this.note('[desktop] Harness process started'));
    process.on('error', (error) => {
      this.note(`[node] ${error.stack ?? error.message}`);
      if (isCurrent()) this.#fail(`Harness could not start: ${error.message}`);
    });
    return new Promise((resolve) => {
      onChildEnd(process, (code, signal) => {
        for (const stream of OUTPUT_STREAMS) {
          const rest = readers[stream].rest();
          if (rest !== '') this.note(`[${stream}] ${rest}`);
        }
        const detail = signal ? `signal ${signal}` : formatExitCode(code ?? -1);
        this.note(`[node] Harness process exited (${detail})`);
        const cause = extractFailureCause(this.#log.tail());
        if (this.#child?.process === process && !this.#triesOtherPort(this.#child, cause)) {
          this.#fail(`Harness stopped unexpectedly (${detail}).${cause ? `\n${cause}` : ''}`);
        }
        resolve();
      });
    });
  }

  #readLine(stream: OutputStream, line: string): void {
    if (stream === 'stderr') {
      const failures = parsePluginStartupFailures(line) ?? [];
      this.#pluginFailures = [...this.#pluginFailures, ...failures];
    } else if (forwardNotification(line, this.#options, (notice) => this.note(notice))) {
      return;
    }
    // Read the token before the line is logged, so that the log can hide it.
    const token = this.#launchToken === undefined ? extractLaunchToken(line) : undefined;
    this.#log.hide(token);
    this.note(`[${stream}] ${line}`);
    if (token === undefined) return;
    this.#launchToken = token;
    this.note('[desktop] Harness announced its endpoint; probing until it answers');
  }

  /**
   * Ends a harness that has reported that it could not start. It might keep running and keep the
   * user waiting.
   */
  #rejectFailedEntry(): void {
    const cause = extractRavkEntryFailureCause(this.#log.tail());
    if (!this.#child || cause === undefined || this.#triesOtherPort(this.#child, cause)) return;
    this.note('[desktop] Harness entry failed during startup; stopping immediately');
    this.#end(this.#child);
    this.#forgetAddress();
    this.#fail(`Harness could not start.\n${cause}`);
  }

  #fail(message: string): void {
    this.#child = undefined;
    this.#generation.abort();
    this.#setState('failed', message, 'harness-exit');
  }

  #end(child: RunningHarness): Promise<void> {
    this.#child = undefined;
    this.#ending = stopHarnessProcess(child, this.#options);
    return this.#ending;
  }

  #forgetAddress(): void {
    this.#url = undefined;
    this.#launchToken = undefined;
  }

  #setState(phase: HarnessPhase, message: string, failureReason?: HarnessFailureReason): void {
    this.#phase = phase;
    this.#message = message;
    this.#failureReason = failureReason;
    this.#options.onChanged(this.snapshot());
  }
}
