import { get } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { awakeTimeout } from '../common/wait.ts';

const PROBE_INTERVAL_MS = 100;
const PROBE_LIMIT_MS = 1_000;

export interface ReadinessOptions {
  readonly url: string;
  /** True once the launch line was read: without its token nobody can use the harness. */
  launched(): boolean;
  readonly startupTimeoutMs: number;
  /** The least that a harness gets after its launch line, however late that came. */
  readonly launchedTimeoutMs: number;
  readonly signal: AbortSignal;
}

/** False when the time is over or the signal ends the wait. */
export async function waitUntilReady(options: ReadinessOptions): Promise<boolean> {
  const { url, launched, signal } = options;
  // While the computer sleeps, the harness does too.
  const limit = awakeTimeout(options.startupTimeoutMs);
  let launchedLimit: AbortSignal | undefined;
  const isOver = () => limit.aborted && (launchedLimit?.aborted ?? true);
  while (!signal.aborted && !isOver()) {
    if (launched()) launchedLimit ??= awakeTimeout(options.launchedTimeoutMs);
    const status = await requestStatus(url, signal).catch(() => undefined);
    if (launched() && isHarnessStartupProbeHealthy(status)) return !signal.aborted;
    await delay(PROBE_INTERVAL_MS, undefined, { signal }).catch(() => undefined);
  }
  return false;
}

/** A redirect or a refusal comes from a harness that serves; an error of its own does not. */
function isHarnessStartupProbeHealthy(status: number | undefined): boolean {
  return status !== undefined && status >= 200 && status < 500;
}

function requestStatus(url: string, signal: AbortSignal): Promise<number | undefined> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(PROBE_LIMIT_MS)]);
  return new Promise((resolve, reject) => {
    // A connection of its own: none stays open to a harness that is to end.
    const request = get(url, { agent: false, signal: limit }, (response) => {
      response.destroy();
      resolve(response.statusCode);
    });
    request.once('error', reject);
  });
}
