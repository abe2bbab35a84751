import type { Log } from '../../common/log.ts';
import type { BridgeTool, ConnectorsBridge } from '../../harness/index.ts';
import type { ConnectorStatus } from './controller.ts';
import { UNAVAILABLE_MESSAGE } from './texts.ts';

/**
 * How a connector stands, as others see it, and which of its operations still count. An operation holds
 * the generation that it began in; what it finds out after a newer one has begun changes nothing, unless
 * it is a server's verdict on the grant.
 */
export interface ConnectorState {
  readonly status: ConnectorStatus;
  /** Connected, if only unavailable for now. */
  readonly hasConnection: boolean;
  /** As last published. */
  readonly tools: readonly BridgeTool[];
  readonly generation: number;
  /** Overtakes all that runs, and answers the generation of what begins now. */
  raiseGeneration(): number;
  isCurrent(generation: number): boolean;
  set(status: ConnectorStatus): void;
  /** The connector has no tools any more, for the reason that the status names. */
  withdraw(status: ConnectorStatus): void;
  /** Connected, with these tools. Equal ones are not published again while it already was. */
  publish(generation: number, tools: readonly BridgeTool[]): void;
  /** The server answers again; the tools are as they were. */
  recordToolCallSuccess(generation: number): void;
  /** For now: the tools stay. */
  recordUnavailable(generation: number, detail: string): void;
  /** The same, whatever has begun since. */
  setUnavailable(): void;
  /** Not connected, and nobody is told, now or later. */
  retire(): void;
}

export interface ConnectorStateOptions {
  readonly bridge: Pick<ConnectorsBridge, 'setTools'>;
  readonly onChanged: () => void;
  readonly now?: (() => number) | undefined;
  readonly log: Log;
}

export function createConnectorState(options: ConnectorStateOptions): ConnectorState {
  const { bridge, onChanged, now = Date.now, log } = options;
  let status: ConnectorStatus = { kind: 'not_connected' };
  let tools: readonly BridgeTool[] = [];
  let generation = 0;
  let retired = false;

  const isCurrent = (one: number) => one === generation;

  function set(next: ConnectorStatus): void {
    status = next;
    if (!retired) onChanged();
  }

  function setUnavailable(): void {
    set({ kind: 'unavailable', message: UNAVAILABLE_MESSAGE, since: now() });
  }

  function setTools(): void {
    if (!retired) bridge.setTools(tools);
  }

  return Object.freeze<ConnectorState>({
    get status() {
      return status;
    },
    get hasConnection() {
      return status.kind === 'connected' || status.kind === 'unavailable';
    },
    get tools() {
      return tools;
    },
    get generation() {
      return generation;
    },
    raiseGeneration() {
      generation += 1;
      return generation;
    },
    isCurrent,
    set,
    withdraw(next) {
      const had = tools.length > 0;
      tools = [];
      set(next);
      if (had) setTools();
    },
    publish(began, list) {
      if (!isCurrent(began)) return;
      if (status.kind === 'connected' && JSON.stringify(list) === JSON.stringify(tools)) return;
      tools = list;
      set({ kind: 'connected' });
      setTools();
      log(`connected (${list.length} tools)`);
    },
    recordToolCallSuccess(began) {
      if (isCurrent(began) && status.kind === 'unavailable') set({ kind: 'connected' });
    },
    recordUnavailable(began, detail) {
      if (!isCurrent(began)) return;
      if (status.kind !== 'unavailable') log(`unavailable (${detail})`);
      setUnavailable();
    },
    setUnavailable,
    retire() {
      generation += 1;
      retired = true;
      status = { kind: 'not_connected' };
    },
  });
}
