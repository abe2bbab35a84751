import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isRecord, nonEmptyText } from '../../common/records.ts';
import type { BridgeTool } from '../../harness/index.ts';
import { MAX_TOOL_LIST_BYTES, type McpClient } from './client.ts';
import type { ConnectorAccess } from './connector-access.ts';
import type { ConnectorState } from './connector-state.ts';
import type {
  ConnectorController,
  ConnectorControllerOptions,
  ControllerConnectResult,
} from './controller.ts';
import {
  type AuthedFailure,
  describeAuthedFailure,
  isTerminalAuthOutcome,
  refusedConnectResult,
} from './outcomes.ts';
import { bridgeTools } from './tools.ts';

/** Lists the tools of a connector's server, and publishes them if they have changed. */
export interface ToolLists
  extends Pick<ConnectorController, 'refreshTools' | 'pollTools' | 'renewTokenAndRelist'> {
  /** Completes a connect. It succeeds even if the server cannot list its tools at the moment. */
  listToolsAfterConnect(generation: number): Promise<ControllerConnectResult>;
  coldStartToolsList(generation: number): Promise<void>;
  /** Call after the grant was refreshed, since it may give access to other tools. */
  scheduleToolsListAfterRefresh(): void;
}

export interface ToolListsOptions {
  readonly connector: ConnectorControllerOptions;
  readonly state: ConnectorState;
  readonly access: ConnectorAccess;
  readonly mcp: McpClient;
  readonly log: Log;
}

/** Limit for a server that never ends its list. */
const MAX_PAGES = 100;

type PageOutcome =
  { readonly kind: 'ok'; readonly result: Readonly<Record<string, unknown>> } | AuthedFailure;
type ListOutcome = { readonly kind: 'ok'; readonly tools: readonly BridgeTool[] } | AuthedFailure;

export function createToolLists(options: ToolListsOptions): ToolLists {
  const { connector, state, access, mcp, log } = options;
  const { connectorId, managedAccess } = connector;
  let running = 0;
  /** True if the grant was refreshed after the last list. */
  let stale = false;
  let polling: Promise<void> | undefined;

  async function fetchToolsList(
    generation: number,
    minimumValidityMs: number | undefined,
  ): Promise<ListOutcome> {
    running += 1;
    try {
      return await fetchPages(generation, minimumValidityMs);
    } finally {
      running -= 1;
      if (running === 0) stale = false;
    }
  }

  async function fetchPages(
    generation: number,
    minimumValidityMs: number | undefined,
  ): Promise<ListOutcome> {
    const tools = new Map<string, BridgeTool>();
    const cursors = new Set<string>();
    let bytes = 0;
    let cursor: string | undefined;
    /** Cursor of the last page that has failed. Each page after the first gets a second attempt. */
    let failedCursor: string | undefined;
    const listed = (): ListOutcome => ({ kind: 'ok', tools: [...tools.values()] });
    for (let page = 1; page <= MAX_PAGES; page += 1) {
      const outcome = await fetchPage(cursor, generation, minimumValidityMs);
      if (outcome.kind !== 'ok') {
        if (tools.size === 0 || isTerminalAuthOutcome(outcome)) return outcome;
        if (cursor !== failedCursor) {
          failedCursor = cursor;
          continue;
        }
        log(`only the first ${tools.size} tools have arrived (${describeAuthedFailure(outcome)})`);
        // The server may fail only now, so the other tools stay as they were.
        for (const tool of state.tools) if (!tools.has(tool.name)) tools.set(tool.name, tool);
        return listed();
      }
      const added = bridgeTools(connectorId, outcome.result);
      bytes += Buffer.byteLength(JSON.stringify(added));
      if (page > 1 && bytes > MAX_TOOL_LIST_BYTES) break;
      for (const tool of added) {
        if (!tools.has(tool.name)) tools.set(tool.name, tool);
      }
      cursor = nonEmptyText(outcome.result.nextCursor);
      // Some servers ignore the cursor, and send the same page again.
      if (cursor === undefined || cursors.has(cursor)) return listed();
      cursors.add(cursor);
    }
    log(`the server has too many tools; only the first ${tools.size} are listed`);
    return listed();
  }

  async function fetchPage(
    cursor: string | undefined,
    generation: number,
    minimumValidityMs: number | undefined,
  ): Promise<PageOutcome> {
    const params = cursor === undefined ? {} : { cursor };
    const outcome = await access.withAuthRetry({
      generation,
      perform: (accessToken) => mcp.sessionCall('tools/list', params, accessToken),
      minimumValidityMs,
    });
    if (outcome.kind !== 'ok') return outcome;
    const { result } = outcome;
    if (isRecord(result)) return { kind: 'ok', result };
    // The server has not said that it has no tools.
    return { kind: 'unavailable', message: 'Upstream answered tools/list without a result' };
  }

  /** Lists the tools and publishes them. `purpose` is the start of the log line after a failure. */
  async function list(
    generation: number,
    purpose: string,
    minimumValidityMs?: number,
  ): Promise<ListOutcome> {
    const outcome = await fetchToolsList(generation, minimumValidityMs);
    if (outcome.kind === 'ok') state.publish(generation, outcome.tools);
    else if (!isTerminalAuthOutcome(outcome)) {
      state.recordUnavailable(generation, purpose + describeAuthedFailure(outcome));
    }
    return outcome;
  }

  async function poll(): Promise<void> {
    try {
      await list(state.generation, 'tool poll: ', managedAccess?.pollIntervalMs);
    } catch (error) {
      log(`tool poll: stage=tools-list code=unexpected_error (${describeError(error)})`);
    }
  }

  async function pollTools(): Promise<void> {
    if (!state.hasConnection) return;
    polling ??= poll().finally(() => {
      polling = undefined;
    });
    return polling;
  }

  /** Lists the tools with a token for the new scopes. */
  async function renewAndList(): Promise<boolean> {
    const { generation } = state;
    log('scopes changed in the catalog: exchanging again');
    const token = await access.refreshedAccessToken();
    if (token.kind === 'unavailable') {
      state.recordUnavailable(generation, `scope change: ${token.message}`);
      return false;
    }
    if (token.kind !== 'ok') return true;
    const outcome = await list(generation, 'scope change: ');
    return outcome.kind === 'ok' || isTerminalAuthOutcome(outcome);
  }

  return Object.freeze<ToolLists>({
    async listToolsAfterConnect(generation) {
      const outcome = await list(generation, '');
      if (outcome.kind === 'ok') return { kind: 'connected', tools: outcome.tools };
      return isTerminalAuthOutcome(outcome)
        ? refusedConnectResult(outcome)
        : { kind: 'connected', tools: [] };
    },
    async coldStartToolsList(generation) {
      await list(generation, 'cold start tools/list: ');
    },
    scheduleToolsListAfterRefresh() {
      stale = true;
      setImmediate(() => {
        if (stale && running === 0) void pollTools();
      });
    },
    async refreshTools() {
      if (!state.hasConnection) return true;
      const generation = state.raiseGeneration();
      mcp.dropSession();
      return (await list(generation, 'tool refresh: ')).kind === 'ok';
    },
    pollTools,
    async renewTokenAndRelist() {
      if (!state.hasConnection) return true;
      if (!managedAccess) {
        await pollTools();
        return state.status.kind !== 'unavailable';
      }
      try {
        return await renewAndList();
      } catch (error) {
        log(`scope change: stage=refresh code=unexpected_error (${describeError(error)})`);
        return false;
      }
    },
  });
}
