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
  type LoopbackServer,
  type RequestRefusal,
  readJsonRequest,
  refusalOfCaller,
  sendJson,
} from '../../common/loopback-server.ts';
import { networkErrorName } from '../network/error-names.ts';
import type { FeishuNetwork } from '../network/network.ts';
import { FeishuBotRpcError, REFUSAL_STATUS, type RefusalCode } from './refusal.ts';
import { createRoutes, type FeishuRoute, type RouteOptions } from './routes.ts';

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

/** What a call is answered that reaches no route. */
const REFUSALS: Readonly<
  Record<
    CallerRefusal | RequestRefusal,
    readonly [status: number, code: RefusalCode, message: string]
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

/** Everything that the Feishu bot, which runs in the harness, has from the app. */
export function createFeishuBotRpcServer(
  options: FeishuBotRpcOptions,
): LoopbackServer<LoopbackConnection> {
  const { session, network, log } = options;
  const person = createIdentityWatch({ session, identityOf, onChange: network.close });
  const isSignedIn = () => person.state.identity !== null;

  const routes: ReadonlyMap<string, FeishuRoute> = new Map(
    Object.entries(createRoutes(options, person)).map(([name, route]) => [
      `${ROOT}/${name}`,
      route,
    ]),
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
      person.start();
      return { port, token: randomBytes(24).toString('base64url') };
    },
    closing() {
      network.close();
      person.stop();
    },
    async handleRequest(request, response, info) {
      const stranger = refusalOfCaller(request, info?.token);
      if (!stranger && request.url?.split('?', 1)[0] === NETWORK_HTTP) {
        return relay(request, response);
      }
      const limitsOf = ({ maxBytes = MAX_BODY_BYTES }: FeishuRoute) => ({
        maxBytes,
        timeoutMs: BODY_TIMEOUT_MS,
      });
      const call = stranger ?? (await readJsonRequest(request, routes, limitsOf));
      if (typeof call === 'string') {
        if (call === 'not-post') response.setHeader('allow', 'POST');
        return refuse(response, ...REFUSALS[call]);
      }
      send(response, 200, { ok: true, result: await call.route.answer(call.body, response) });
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

/** Whoever signs in anew, or works elsewhere, is told apart; a new name of theirs makes no difference. */
function identityOf(state: SessionState): string | null {
  if (state.status !== 'signed-in') return null;
  return `${state.user?.id ?? ''}@${state.workspaceSlug ?? ''}`;
}

function refuse(
  response: ServerResponse,
  status: number,
  code: RefusalCode,
  message: string,
): void {
  send(response, status, { ok: false, error: { code, message } });
}

function send(response: ServerResponse, status: number, answer: object): void {
  sendJson(response, status, answer, 'application/json; charset=utf-8');
}
