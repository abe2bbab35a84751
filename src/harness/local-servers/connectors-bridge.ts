import { randomBytes } from 'node:crypto';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import {
  clientDisconnectSignal,
  createLoopbackServer,
  keepResponseAlive,
  readBody,
  refusalOfCaller,
  sendJson,
  sendResponse,
} from '../../common/loopback-server.ts';
import { isRecord, isText, parseJson } from '../../common/records.ts';
import { createEventStreams } from './event-streams.ts';
import { createStreamHealth } from './stream-health.ts';

/** A tool as the harness sees it. */
export interface BridgeTool {
  readonly name: string;
  readonly description?: string | undefined;
  /** A JSON schema. */
  readonly inputSchema: Readonly<Record<string, unknown>>;
}

export interface ToolCallResult {
  /** MCP content items. */
  readonly content: readonly unknown[];
  readonly isError: boolean;
}

export interface ToolCallContext {
  /** The call's `_meta`, unchanged. */
  readonly meta: unknown;
  /** Aborts when the harness cancels the call or disconnects. */
  readonly signal: AbortSignal;
}

/** Handles a tool call. If it rejects, the agent gets the error message as the result. */
export type ToolCallHandler = (
  name: string,
  values: Readonly<Record<string, unknown>>,
  context: ToolCallContext,
) => Promise<ToolCallResult>;

export interface BridgeInfo {
  readonly port: number;
  /** Changes at every start. */
  readonly bridgeToken: string;
  readonly url: string;
}

export interface ConnectorsBridgeOptions {
  readonly serverName?: string;
  readonly onToolCall: ToolCallHandler;
  readonly logger?: Log;
  readonly now?: () => number;
}

/** A local MCP server, through which the harness uses the tools of the app. */
export interface ConnectorsBridge {
  /** Undefined unless the server is running. */
  readonly info: BridgeInfo | undefined;
  /** True if the harness has connected, but has had no event stream open for too long. */
  readonly healthWarning: boolean;
  /** Returns `healthWarning`, and logs it if it has changed. */
  checkHealth(): boolean;
  readonly activeStreamCount: number;
  /** Replaces all tools and notifies the harness. May be called before the start. */
  setTools(tools: readonly BridgeTool[]): void;
  /** Rejects if the server cannot listen. */
  start(): Promise<BridgeInfo>;
  /** Cancels all running calls. Keeps the tools. */
  stop(): Promise<void>;
}

const SERVER_NAME = 'connectors';
const SERVER_VERSION = '0.1.0';
const PROTOCOL_VERSION = '2025-06-18';
const MAX_BODY_BYTES = 5 * 1024 * 1024;
const DEFAULT_STALE_STREAM_THRESHOLD_MS = 30_000;
const DEFAULT_HEALTH_POLL_INTERVAL_MS = 5000;
const DEFAULT_HEARTBEAT_INTERVAL_MS = 15_000;

const METHOD_NOT_FOUND = -32601;
const INVALID_PARAMS = -32602;
const INTERNAL_ERROR = -32603;

/** The members of a JSON-RPC response besides its id. */
type ResponseContent =
  | { readonly result: unknown }
  | { readonly error: { readonly code: number; readonly message: string } };

/** A tool call that is still running. */
interface OpenCall {
  readonly id: unknown;
  readonly cancellation: AbortController;
}

const TOOLS_CHANGED = { jsonrpc: '2.0', method: 'notifications/tools/list_changed' };

export function createConnectorsBridge(options: ConnectorsBridgeOptions): ConnectorsBridge {
  const { serverName = SERVER_NAME, onToolCall, logger = console.log, now = Date.now } = options;
  let tools: readonly BridgeTool[] = [];
  let names: ReadonlySet<string> = new Set();
  let timers: readonly NodeJS.Timeout[] = [];
  const openCalls = new Set<OpenCall>();

  const log: Log = (line) => logger(`connectors bridge: ${line}`);
  const streams = createEventStreams();
  const health = createStreamHealth({ staleMs: DEFAULT_STALE_STREAM_THRESHOLD_MS, now, log });

  const server = createLoopbackServer<BridgeInfo>({
    log,
    opened(port) {
      const bridgeToken = randomBytes(24).toString('base64url');
      timers = [
        setInterval(streams.beat, DEFAULT_HEARTBEAT_INTERVAL_MS).unref(),
        setInterval(health.check, DEFAULT_HEALTH_POLL_INTERVAL_MS).unref(),
      ];
      return { port, bridgeToken, url: `http://127.0.0.1:${port}/${bridgeToken}/mcp` };
    },
    closing() {
      for (const timer of timers) clearInterval(timer);
      streams.end();
      health.reset();
    },
    async handleRequest(request, response, info) {
      const path = URL.parse(request.url ?? '', 'http://127.0.0.1')?.pathname ?? '';
      const reason = refusalOfCaller(request, info && `/${info.bridgeToken}/mcp`, path);
      if (reason === 'not-local') return sendText(response, 403, 'Loopback clients only.');
      if (reason) return sendText(response, 404, 'Not found.');
      if (request.method === 'POST') return handleMessage(request, response);
      if (request.method !== 'GET') {
        return sendText(response, 405, 'Method not allowed.', { allow: 'GET, POST' });
      }
      health.streamOpened();
      streams.open(response, () => {
        if (streams.count === 0) health.streamsLost();
      });
    },
    handleError(error, response) {
      const message = describeError(error);
      sendMessage(response, 500, { error: { code: INTERNAL_ERROR, message } });
    },
  });

  async function handleMessage(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const body = await readBody(request, { maxBytes: MAX_BODY_BYTES });
    if (typeof body === 'string') return sendText(response, 400, 'Request body is too large.');
    const text = String(Buffer.concat(body));
    const parsed = text === '' ? { value: undefined } : parseJson(text);
    if (!parsed) return sendText(response, 400, 'Invalid JSON.');
    const message = Array.isArray(parsed.value) ? parsed.value[0] : parsed.value;
    if (!isRecord(message) || !isText(message.method)) {
      return sendText(response, 400, 'Invalid JSON-RPC message.');
    }

    const { method, id } = message;
    const params = isRecord(message.params) ? message.params : {};
    if (!Object.hasOwn(message, 'id')) {
      if (method === 'notifications/initialized') health.clientInitialized(streams.count > 0);
      if (method === 'notifications/cancelled') cancelCall(params.requestId);
      return sendResponse(response, 202, {});
    }
    keepResponseAlive(response);
    sendMessage(response, 200, { id, ...(await handleMethod(id, method, params, response)) });
  }

  async function handleMethod(
    id: unknown,
    method: string,
    params: Readonly<Record<string, unknown>>,
    response: ServerResponse,
  ): Promise<ResponseContent> {
    switch (method) {
      case 'initialize':
        return {
          result: {
            protocolVersion: PROTOCOL_VERSION,
            capabilities: { tools: { listChanged: true } },
            serverInfo: { name: serverName, version: SERVER_VERSION },
          },
        };
      case 'tools/list':
        return { result: { tools } };
      case 'tools/call':
        return callTool(id, params, response);
      default:
        return { error: { code: METHOD_NOT_FOUND, message: `Method not found: ${method}` } };
    }
  }

  /** Does nothing if several running calls have this id, because all clients count from 0. */
  function cancelCall(id: unknown): void {
    const [call, ...others] = [...openCalls].filter((each) => each.id === id);
    if (others.length === 0)
      call?.cancellation.abort(new Error('the MCP client cancelled the call'));
  }

  async function callTool(
    id: unknown,
    { name: named, arguments: values, _meta: meta }: Readonly<Record<string, unknown>>,
    response: ServerResponse,
  ): Promise<ResponseContent> {
    const name = isText(named) ? named : undefined;
    if (name === undefined || !names.has(name)) {
      return { error: { code: INVALID_PARAMS, message: `Unknown tool: ${name}` } };
    }
    const call = { id, cancellation: new AbortController() };
    const signal = AbortSignal.any([
      call.cancellation.signal,
      clientDisconnectSignal(response, 'the MCP client hung up'),
    ]);
    openCalls.add(call);
    try {
      return { result: await onToolCall(name, isRecord(values) ? values : {}, { meta, signal }) };
    } catch (error) {
      const text = `Tool call failed: ${describeError(error)}`;
      return { result: { content: [{ type: 'text', text }], isError: true } };
    } finally {
      openCalls.delete(call);
    }
  }

  return Object.freeze<ConnectorsBridge>({
    get info() {
      return server.info;
    },
    get healthWarning() {
      return health.warning;
    },
    checkHealth: health.check,
    get activeStreamCount() {
      return streams.count;
    },
    setTools(list) {
      tools = list;
      names = new Set(list.map(({ name }) => name));
      streams.send(TOOLS_CHANGED);
    },
    start: server.start,
    stop: server.stop,
  });
}

function sendMessage(response: ServerResponse, status: number, message: object): void {
  sendJson(response, status, { jsonrpc: '2.0', ...message }, 'application/json; charset=utf-8');
}

function sendText(
  response: ServerResponse,
  status: number,
  text: string,
  headers: OutgoingHttpHeaders = {},
): void {
  const type = { 'content-type': 'text/plain; charset=utf-8' };
  sendResponse(response, status, { ...type, ...headers }, text);
}
