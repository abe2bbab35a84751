import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { LoopbackConnection } from '../../common/loopback.ts';
import {
  type CallerRefusal,
  clientDisconnectSignal,
  createLoopbackServer,
  keepResponseAlive,
  type LoopbackServer,
  type RequestRefusal,
  readJsonRequest,
  refusalOfCaller,
  sendResponse,
} from '../../common/loopback-server.ts';
import { isText } from '../../common/records.ts';
import type {
  AgentBrowserLog,
  AgentSiteRulesRequest,
  BrowserChoice,
} from '../../page-automation/index.ts';
import { AgentBrowserError } from '../../page-automation/index.ts';
import {
  type AgentBrowserLifecycleEvent,
  type AgentBrowserRequest,
  parseAgentBrowserLifecycle,
  parseAgentBrowserRequest,
  parseAgentSiteRulesRequest,
} from './agent-requests.ts';

export interface AgentBrowserRpcOptions {
  readonly handle: (request: AgentBrowserRequest, signal: AbortSignal) => Promise<object>;
  readonly lifecycle: (event: AgentBrowserLifecycleEvent) => Promise<void>;
  readonly siteRules: (request: AgentSiteRulesRequest) => Promise<object>;
  readonly choice: () => Promise<BrowserChoice>;
  readonly log: AgentBrowserLog;
  readonly bodyTimeoutMs?: number;
}

const MAX_BODY_BYTES = 64 * 1024;
const DEFAULT_BODY_TIMEOUT_MS = 10_000;
const NOT_RUN = `${BRAND_SHORT_NAME} could not run the browser action; try again.`;

/** Responses to requests that are refused before they reach a route. */
const ERROR_RESPONSES: Readonly<
  Record<
    CallerRefusal | Exclude<RequestRefusal, 'broken'>,
    readonly [status: number, code: string, message: string]
  >
> = {
  'not-local': [403, 'unauthorized', 'loopback clients only'],
  unauthorized: [
    401,
    'unauthorized',
    `the browser request was not authorized by ${BRAND_SHORT_NAME}`,
  ],
  'unknown-path': [404, 'bad-request', 'unknown path'],
  'not-post': [405, 'bad-request', 'use POST'],
  'too-large': [413, 'bad-request', 'the request body is too large'],
  late: [408, 'bad-request', 'the request body did not arrive in time'],
  'not-json': [400, 'bad-request', 'the request body is not valid JSON'],
};

/** Handles the JSON body of a request and returns the body of the response. */
type Route = (body: unknown, response: ServerResponse) => Promise<object>;

/** Creates the local server through which the harness's browser plugin uses the agent's tabs. */
export function createAgentBrowserRpcServer(
  options: AgentBrowserRpcOptions,
): LoopbackServer<LoopbackConnection> {
  const { log, bodyTimeoutMs: timeoutMs = DEFAULT_BODY_TIMEOUT_MS } = options;

  /**
   * Creates a route. Errors that are not for the agent are logged, and the agent gets a general
   * message.
   */
  function route<Envelope>(
    parse: (body: unknown) => Envelope,
    run: (envelope: Envelope, response: ServerResponse) => Promise<object>,
    failure: (envelope: Envelope) => readonly [logLine: string, agentMessage: string],
  ): Route {
    return async (body, response) => {
      const envelope = parse(body);
      try {
        return { ok: true, result: await run(envelope, response) };
      } catch (error) {
        if (error instanceof AgentBrowserError) return errorBody(error.code, error.message);
        const [logLine, agentMessage] = failure(envelope);
        log(logLine, errorClassOf(error));
        return errorBody('unavailable', agentMessage);
      }
    };
  }

  const routes: ReadonlyMap<string, Route> = new Map([
    [
      '/v1/agent-browser',
      route(
        parseAgentBrowserRequest,
        (request, response) =>
          options.handle(
            request,
            clientDisconnectSignal(response, 'the browser request was cancelled'),
          ),
        ({ action }) => [`${action} failed unexpectedly`, NOT_RUN],
      ),
    ],
    [
      '/v1/agent-browser/lifecycle',
      route(
        parseAgentBrowserLifecycle,
        async (event) => {
          await options.lifecycle(event);
          return {};
        },
        ({ event }) => [
          `lifecycle ${event} failed`,
          `${BRAND_SHORT_NAME} could not close the agent browser tabs.`,
        ],
      ),
    ],
    [
      '/v1/agent-browser/site-rules',
      route(parseAgentSiteRulesRequest, options.siteRules, ({ op }) => [
        `website rules ${op} failed`,
        `${BRAND_SHORT_NAME} could not save the website rule.`,
      ]),
    ],
    ['/v1/agent-browser/choice', async () => ({ ok: true, result: await chosenBrowser() })],
  ]);

  async function chosenBrowser(): Promise<BrowserChoice> {
    try {
      return await options.choice();
    } catch (error) {
      log('browser choice unreadable; answering builtin', errorClassOf(error));
      return { browser: 'builtin' };
    }
  }

  async function respond(
    request: IncomingMessage,
    response: ServerResponse,
    info: LoopbackConnection | undefined,
  ): Promise<void> {
    const call =
      refusalOfCaller(request, info?.token) ??
      (await readJsonRequest(request, routes, () => ({ maxBytes: MAX_BODY_BYTES, timeoutMs })));
    if (call === 'broken') return;
    if (typeof call === 'string') {
      const [status, code, message] = ERROR_RESPONSES[call];
      const headers = call === 'not-post' ? { allow: 'POST' } : {};
      return send(response, status, errorBody(code, message), headers);
    }
    keepResponseAlive(response);
    try {
      send(response, 200, await call.route(call.body, response));
    } catch (error) {
      if (!(error instanceof AgentBrowserError)) throw error;
      send(response, 400, errorBody(error.code, error.message));
    }
  }

  return createLoopbackServer<LoopbackConnection>({
    opened: (port) => ({ port, token: randomBytes(24).toString('base64url') }),
    handleRequest: respond,
    handleError(error, response) {
      log('RPC request handling failed', errorClassOf(error));
      send(response, 500, errorBody('unavailable', NOT_RUN));
    },
    log: (line) => log(line),
  });
}

function errorBody(code: string, message: string): object {
  return { ok: false, error: { code, message } };
}

function send(response: ServerResponse, status: number, body: object, headers: object = {}): void {
  const all = {
    'content-type': 'application/json; charset=utf-8',
    'cache-control': 'no-store',
    ...headers,
  };
  sendResponse(response, status, all, JSON.stringify(body, toWellFormedText));
}

/**
 * Replaces half surrogate pairs, which pages can contain: models reject a conversation with one.
 */
function toWellFormedText(_name: string, value: unknown): unknown {
  return isText(value) ? value.toWellFormed() : value;
}
