import { get } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { awakeTimeout } from '../common/wait.ts';

const PROBE_INTERVAL_MS = 100;
const PROBE_TIMEOUT_MS = 1_000;

export interface ReadinessOptions {
  readonly url: string;
  /** Returns true once the launch line has been read, which contains the token for all requests. */
  launched(): boolean;
  readonly startupTimeoutMs: number;
  /** Minimum time that the harness gets after its launch line, even if that line came late. */
  readonly launchedTimeoutMs: number;
  readonly signal: AbortSignal;
}

/**
 * Resolves to true when the harness responds, and to false after the timeout or when the signal
 * aborts.
 */
export async function waitUntilReady(options: ReadinessOptions): Promise<boolean> {
  const { url, launched, signal } = options;
  // The harness sleeps when the computer does, so only the time awake counts.
  const timeout = awakeTimeout(options.startupTimeoutMs);
  let launchedTimeout: AbortSignal | undefined;
  const isTimedOut = () => timeout.aborted && (launchedTimeout?.aborted ?? true);
  while (!signal.aborted && !isTimedOut()) {
    if (launched()) launchedTimeout ??= awakeTimeout(options.launchedTimeoutMs);
    const status = await requestStatus(url, signal).catch(() => undefined);
    if (launched() && isHarnessStartupProbeHealthy(status)) return !signal.aborted;
    await delay(PROBE_INTERVAL_MS, undefined, { signal }).catch(() => undefined);
  }
  return false;
}

/**
 * Returns true if the harness serves requests. A redirect or a status 4xx proves that, but not a
 * status 5xx.
 */
function isHarnessStartupProbeHealthy(status: number | undefined): boolean {
  return status !== undefined && status >= 200 && status < 500;
}

function requestStatus(url: string, signal: AbortSignal): Promise<number | undefined> {
  const timeout = AbortSignal.any([signal, AbortSignal.timeout(PROBE_TIMEOUT_MS)]);
  return new Promise((resolve, reject) => {
    // Does not use a connection pool, so that no connection to the harness stays open.
    const request = get(url, { agent: false, signal: timeout }, (response) => {
      response.destroy();
      resolve(response.statusCode);
    });
    request.once('error', reject);
  });
}
