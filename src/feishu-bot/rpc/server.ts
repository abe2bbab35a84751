import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createIdentityWatch, type SessionManager } from '../../account/index.ts';
import type { SessionState } from '../../account/session.ts';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { LoopbackConnection } from '../../common/loopback.ts';
import {
  type CallerRefusal,
  createLoopbackServer,
  keepResponseAlive,
  type LoopbackServer,
  type RequestRefusal,
  readJsonRequest,
  refusalOfCaller,
  sendJson,
} from '../../common/loopback-server.ts';
import { networkErrorName } from '../network/error-names.ts';
import type { FeishuNetwork } from '../network/network.ts';
import { createRoutes, type FeishuRoute, type RouteOptions } from './routes.ts';
import { FeishuBotRpcError, REFUSAL_STATUS, type RpcErrorCode } from './rpc-error.ts';

export interface FeishuBotRpcOptions extends RouteOptions {
  readonly session: Pick<SessionManager, 'getState' | 'subscribe'>;
  readonly network: FeishuNetwork;
  readonly log: Log;
}

const ROOT = '/v1/feishu-bot';
const NETWORK_HTTP = `${ROOT}/network/http`;
const MAX_BODY_BYTES = 16 * 1024;
const BODY_TIMEOUT_MS = 10_000;
const NETWORK_ERROR_HEADER = 'x-ravk-feishu-network-error';

/** Responses to requests that are refused before they reach a route. */
const REFUSALS: Readonly<
  Record<
    CallerRefusal | RequestRefusal,
    readonly [status: number, code: RpcErrorCode, message: string]
  >
> = {
  'not-local': [403, 'unauthorized', 'loopback clients only'],
  unauthorized: [401, 'unauthorized', `the request was not authorized by ${BRAND_SHORT_NAME}`],
  'unknown-path': [404, 'bad-request', 'unknown path'],
  'not-post': [405, 'bad-request', 'use POST'],
  'too-large': [400, 'bad-request', 'the request body is too large'],
  late: [400, 'bad-request', 'the request body did not arrive in time'],
  broken: [400, 'bad-request', 'the request body could not be read'],
  'not-json': [400, 'bad-request', 'the request body is not valid JSON'],
};

/** Serves the requests of the Feishu bot, which runs in the harness. */
export function createFeishuBotRpcServer(
  options: FeishuBotRpcOptions,
): LoopbackServer<LoopbackConnection> {
  const { session, network, log } = options;
  const user = createIdentityWatch({ session, identityOf, onChange: network.close });
  const isSignedIn = () => user.state.identity !== null;

  const routes: ReadonlyMap<string, FeishuRoute> = new Map(
    Object.entries(createRoutes(options, user)).map(([name, route]) => [`${ROOT}/${name}`, route]),
  );

  async function relay(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isSignedIn()) return refuse(response, 403, 'signed-out', 'sign in first');
    try {
      await network.http(request, response);
    } catch (error) {
      const name = networkErrorName(error);
      const code = name === undefined ? '' : ` code=${name}`;
      log(`[feishu-network] system request failed; error=${errorClassOf(error)}${code}`);
      if (response.headersSent) return void response.destroy();
      response.setHeader(NETWORK_ERROR_HEADER, name ?? 'ERR_SYSTEM_NETWORK');
      refuse(response, 502, 'unavailable', 'system network request failed');
    }
  }

  return createLoopbackServer<LoopbackConnection>({
    opened(port) {
      user.start();
      return { port, token: randomBytes(24).toString('base64url') };
    },
    closing() {
      network.close();
      user.stop();
    },
    async handleRequest(request, response, info) {
      const refusal = refusalOfCaller(request, info?.token);
      if (!refusal && request.url?.split('?', 1)[0] === NETWORK_HTTP) {
        return relay(request, response);
      }
      const limitsOf = ({ maxBytes = MAX_BODY_BYTES }: FeishuRoute) => ({
        maxBytes,
        timeoutMs: BODY_TIMEOUT_MS,
      });
      const accepted = refusal ?? (await readJsonRequest(request, routes, limitsOf));
      if (typeof accepted === 'string') {
        if (accepted === 'not-post') response.setHeader('allow', 'POST');
        return refuse(response, ...REFUSALS[accepted]);
      }
      keepResponseAlive(response);
      const result = await accepted.route.handle(accepted.body, response);
      send(response, 200, { ok: true, result });
    },
    upgrade(request, socket, head, info) {
      if (refusalOfCaller(request, info?.token) || !isSignedIn()) return void socket.destroy();
      network.upgrade(request, socket, head);
    },
    handleError(error, response) {
      if (error instanceof FeishuBotRpcError) {
        return refuse(response, REFUSAL_STATUS[error.code], error.code, error.message);
      }
      log(`[feishu-bot] RPC request failed; error=${errorClassOf(error)}`);
      const message = `${BRAND_SHORT_NAME} could not answer the Feishu bot request`;
      refuse(response, 500, 'unavailable', message);
    },
    log: (line) => log(`[feishu-bot] ${line}`),
  });
}

/** Returns a text that changes with the user and the workspace, but not with their names. */
function identityOf(state: SessionState): string | null {
  if (state.status !== 'signed-in') return null;
  return `${state.user?.id ?? ''}@${state.workspaceSlug ?? ''}`;
}

function refuse(
  response: ServerResponse,
  status: number,
  code: RpcErrorCode,
  message: string,
): void {
  send(response, status, { ok: false, error: { code, message } });
}

function send(response: ServerResponse, status: number, body: object): void {
  sendJson(response, status, body, 'application/json; charset=utf-8');
}
