import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { ConnectorController } from '../mcp/controller.ts';

/** Interval for listing each connector's tools, and for loading the workspace's catalog. */
export const TOOL_POLL_INTERVAL_MS = 240_000;
const RESUME_POLL_STAGGER_MS = 2000;
/** Delays after a connector has become unavailable. The last one repeats. */
const RECOVERY_RETRY_DELAYS_MS = [5000, 15_000, 30_000, 60_000] as const;

/** Polls each connector's tools and the workspace's catalog with timers. */
export interface ConnectorPolling {
  /** Call when the list has changed. Spreads the polls over one interval. */
  spread(): void;
  /** Call when the computer wakes up. Polls everything soon, with short pauses in between. */
  resume(): void;
  /** Call when a connector has become unavailable. Polls it again after a few seconds. */
  recover(controller: ConnectorController): void;
  /** Call when a connector is no longer unavailable. */
  settle(controller: ConnectorController): void;
  stop(): void;
}

export interface ConnectorPollingOptions {
  readonly intervalMs: number;
  /** Returns the controllers in the order of the list. */
  readonly controllers: () => readonly ConnectorController[];
  /** Must not reject. */
  readonly pollCatalog: () => Promise<void>;
  /** Returns true if the catalog could not be loaded yet, for example without a network. */
  readonly lacksCatalog: () => boolean;
  readonly track: <Result>(work: Promise<Result>) => Promise<Result>;
  readonly log: Log;
}

export function createConnectorPolling(options: ConnectorPollingOptions): ConnectorPolling {
  const { intervalMs, controllers, pollCatalog, lacksCatalog, track, log } = options;
  /** Timers by connector id. */
  const timers = new Map<string, NodeJS.Timeout>();
  let catalogTimer: NodeJS.Timeout | undefined;
  /** Number of polls that were scheduled since the connector became unavailable. */
  const attempts = new WeakMap<ConnectorController, number>();
  let catalogAttempts = 0;
  let stopped = false;

  function clear(): void {
    for (const timer of timers.values()) clearTimeout(timer);
    timers.clear();
    clearTimeout(catalogTimer);
    catalogTimer = undefined;
  }

  function schedule(delayOf: (position: number) => number, catalogDelay: number): void {
    clear();
    if (stopped) return;
    for (const [position, controller] of controllers().entries()) {
      schedulePoll(controller, delayOf(position));
    }
    scheduleCatalogPoll(catalogDelay);
  }

  function schedulePoll(controller: ConnectorController, delay: number): void {
    const { connectorId } = controller;
    clearTimeout(timers.get(connectorId));
    const fire = () => {
      timers.delete(connectorId);
      void track(poll(controller));
    };
    timers.set(connectorId, setTimeout(fire, delay).unref());
  }

  async function poll(controller: ConnectorController): Promise<void> {
    const { connectorId } = controller;
    try {
      await controller.pollTools();
    } catch (error) {
      const reason = `stage=poll code=unexpected_error (${describeError(error)})`;
      log(`tool poll: connector=${JSON.stringify(connectorId)} ${reason}`);
    }
    // `spread`, `resume` or `recover` may already have scheduled the next poll.
    if (!timers.has(connectorId)) scheduleNextPoll(controller);
  }

  function scheduleNextPoll(controller: ConnectorController): void {
    if (stopped || !controllers().includes(controller)) return;
    if (controller.status.kind !== 'unavailable') {
      attempts.delete(controller);
      schedulePoll(controller, intervalMs);
      return;
    }
    const attempt = attempts.get(controller) ?? 0;
    const delay = Math.min(intervalMs, RECOVERY_RETRY_DELAYS_MS[attempt] ?? 60_000);
    attempts.set(controller, attempt + 1);
    const connector = JSON.stringify(controller.connectorId);
    log(`recovery: scheduled connector=${connector} attempt=${attempt + 1} delayMs=${delay}`);
    schedulePoll(controller, delay);
  }

  /** Returns a short delay at first, while the user waits for the catalog. */
  function nextCatalogDelay(): number {
    if (!lacksCatalog()) return intervalMs;
    const delay = RECOVERY_RETRY_DELAYS_MS[catalogAttempts] ?? intervalMs;
    catalogAttempts += 1;
    return Math.min(intervalMs, delay);
  }

  function scheduleCatalogPoll(delay: number): void {
    const fire = () => {
      catalogTimer = undefined;
      const again = () => {
        if (!stopped && !catalogTimer) scheduleCatalogPoll(nextCatalogDelay());
      };
      void track(pollCatalog().finally(again));
    };
    catalogTimer = setTimeout(fire, delay).unref();
  }

  return Object.freeze<ConnectorPolling>({
    spread() {
      const turns = controllers().length + 1;
      catalogAttempts = 0;
      schedule((position) => Math.round((intervalMs * (position + 1)) / turns), nextCatalogDelay());
    },
    resume() {
      schedule((position) => (position + 1) * RESUME_POLL_STAGGER_MS, RESUME_POLL_STAGGER_MS);
    },
    recover(controller) {
      attempts.set(controller, 0);
      scheduleNextPoll(controller);
    },
    settle: (controller) => void attempts.delete(controller),
    stop() {
      stopped = true;
      clear();
    },
  });
}
