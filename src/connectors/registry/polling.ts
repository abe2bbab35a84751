import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { ConnectorController } from '../mcp/controller.ts';

/** How often each connector's tools are listed, and the workspace's catalog read. */
export const TOOL_POLL_INTERVAL_MS = 240_000;
const RESUME_POLL_STAGGER_MS = 2000;
/** Of a connector that has become unavailable; the last repeats. */
const RECOVERY_RETRY_DELAYS_MS = [5000, 15_000, 30_000, 60_000] as const;

/**
 * The timers that keep the list fresh: one for each connector, and one for the catalog. None keeps the
 * app from quitting.
 */
export interface ConnectorPolling {
  /** For a list that has changed: the connectors take their turns within one interval. */
  spread(): void;
  /** For a computer that was asleep: everything soon, but not at once. */
  resume(): void;
  /** For a connector that has just become unavailable: it is asked again in a few seconds. */
  recover(controller: ConnectorController): void;
  /** For one that has not. */
  settle(controller: ConnectorController): void;
  stop(): void;
}

export interface ConnectorPollingOptions {
  readonly intervalMs: number;
  /** Those of the list, in its order. */
  readonly controllers: () => readonly ConnectorController[];
  /** Never fails. */
  readonly pollCatalog: () => Promise<void>;
  /** Whether the list still lacks what the workspace offers: the network may come later than the app. */
  readonly lacksCatalog: () => boolean;
  readonly track: <Result>(work: Promise<Result>) => Promise<Result>;
  readonly log: Log;
}

export function createConnectorPolling(options: ConnectorPollingOptions): ConnectorPolling {
  const { intervalMs, controllers, pollCatalog, lacksCatalog, track, log } = options;
  /** By connector id. */
  const timers = new Map<string, NodeJS.Timeout>();
  let catalogTimer: NodeJS.Timeout | undefined;
  /** How many recovery polls were scheduled since it became unavailable. */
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
    // A new list, a resume or the start of a recovery may have set the next one meanwhile.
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

  /** Soon at first, while the person waits for the list. */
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
