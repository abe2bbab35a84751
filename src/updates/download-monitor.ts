import type { Log } from '../common/log.ts';
import type { DownloadReport } from '../platform/index.ts';
import { formatUpdateBytes, logBytes, logSeconds } from './log.ts';
import type { UpdateErrorCode } from './page-api.ts';
import { clampPercent } from './status.ts';

export const UPDATE_STALL_MS = 10_000;
const PROGRESS_LOG_INTERVAL_MS = 10_000;
const PROGRESS_LOG_STEP = 10;

export interface DownloadMonitorOptions {
  readonly version: string;
  /** Size in bytes. */
  readonly total: number;
  /** The download's address, shortened for the log. */
  readonly source: string;
  readonly log: Log;
  /** Called once each time the download stops making progress. */
  readonly onStall: () => void;
}

export type DownloadOutcome =
  | { readonly kind: 'downloaded' }
  | { readonly kind: 'failed'; readonly code: UpdateErrorCode; readonly error: string };

/** Logs the progress of one download, and detects when it stalls. */
export class DownloadMonitor {
  readonly #options: DownloadMonitorOptions;
  readonly #startedAt = Date.now();
  #progressAt = this.#startedAt;
  #lineAt = this.#startedAt;
  #highestStep = -1;
  #report: DownloadReport | undefined;
  #reports = 0;
  #pushes = 0;
  #stallTimer: NodeJS.Timeout;
  #stalled = false;
  #finished = false;

  constructor(options: DownloadMonitorOptions) {
    this.#options = options;
    const { version, total, source } = options;
    this.#log(`download started: version=${version} total=${logBytes(total)} file=${source}`);
    this.#stallTimer = this.#watchStall();
  }

  progress(report: DownloadReport): void {
    if (this.#finished) return;
    const now = Date.now();
    this.#reports += 1;
    if (this.#stalled) {
      this.#stalled = false;
      const quiet = logSeconds(now - this.#progressAt);
      this.#log(`download progress resumed after ${quiet} without progress`);
    }
    this.#report = report;
    this.#progressAt = now;
    clearTimeout(this.#stallTimer);
    this.#stallTimer = this.#watchStall();

    const step = Math.floor(clampPercent(report.percent) / PROGRESS_LOG_STEP);
    if (step <= this.#highestStep && now - this.#lineAt < PROGRESS_LOG_INTERVAL_MS) return;
    this.#highestStep = Math.max(step, this.#highestStep);
    this.#lineAt = now;
    this.#log(`download progress: ${this.#describe(report)} ${this.#sinceStart()}`);
  }

  /** Counts the windows that have received a status. */
  statusPushed(windows: number): void {
    if (!this.#finished) this.#pushes += windows;
  }

  finish(outcome: DownloadOutcome): void {
    if (this.#finished) return;
    this.#finished = true;
    clearTimeout(this.#stallTimer);
    const { version, total } = this.#options;
    const elapsed = Date.now() - this.#startedAt;
    const counts = `progress events received=${this.#reports}, status pushes to windows=${this.#pushes}`;
    if (outcome.kind === 'downloaded') {
      const average = elapsed > 0 ? ` avg=${formatUpdateBytes((total * 1000) / elapsed)}/s` : '';
      this.#log(
        `download finished: version=${version} elapsed=${logSeconds(elapsed)} size=${logBytes(total)}${average}; ${counts}`,
      );
      return;
    }
    const reached = this.#report ? `at ${this.#describe(this.#report)}` : 'before any progress';
    this.#log(
      `download failed: version=${version} code=${outcome.code} elapsed=${logSeconds(elapsed)} ${reached} error=${outcome.error}; ${counts}`,
    );
  }

  #watchStall(): NodeJS.Timeout {
    return setTimeout(() => {
      const quiet = logSeconds(Date.now() - this.#progressAt);
      const reached = this.#report ? this.#describe(this.#report) : 'no progress yet';
      this.#log(`download quiet: no progress for ${quiet} (${reached}) ${this.#sinceStart()}`);
      this.#stallTimer = this.#watchStall();
      if (this.#stalled) return;
      this.#stalled = true;
      this.#options.onStall();
    }, UPDATE_STALL_MS);
  }

  #describe({ percent, transferred, bytesPerSecond }: DownloadReport): string {
    return `${clampPercent(percent).toFixed(1)}% transferred=${logBytes(transferred)} of ${logBytes(this.#options.total)} speed=${formatUpdateBytes(bytesPerSecond)}/s`;
  }

  #sinceStart(): string {
    return `elapsed=${logSeconds(Date.now() - this.#startedAt)} events=${this.#reports}`;
  }

  #log(line: string): void {
    this.#options.log(line);
  }
}
