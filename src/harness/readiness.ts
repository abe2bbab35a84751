import { get } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';

const PROBE_INTERVAL_MS = 100;
const PROBE_LIMIT_MS = 1_000;
/** What a turn takes over this, the computer has slept, and the harness with it. */
const LONGEST_TURN_MS = 5_000;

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
  let left = options.startupTimeoutMs;
  let extended = false;
  while (!signal.aborted && left > 0) {
    const began = performance.now();
    if (!extended && launched()) {
      extended = true;
      left = Math.max(left, options.launchedTimeoutMs);
    }
    const status = await requestStatus(url, signal).catch(() => undefined);
    if (launched() && isHarnessStartupProbeHealthy(status)) return !signal.aborted;
    await delay(PROBE_INTERVAL_MS, undefined, { signal }).catch(() => undefined);
    left -= Math.min(performance.now() - began, LONGEST_TURN_MS);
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
