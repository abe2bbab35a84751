import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createIdentityWatch, type SessionManager } from '../../account/index.ts';
import type { SessionState } from '../../account/session.ts';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type { LoopbackConnection } from '../../common/loopback.ts';
import {
  type CallerRefusal,
  type CallRefusal,
  createLoopbackServer,
  type LoopbackServer,
  readCall,
  refusalOfCaller,
  sendJson,
  signalOfLeaving,
} from '../../common/loopback-server.ts';
import type { FeishuAuditOutbox } from '../audit-outbox.ts';
import type { FeishuCredentialStore } from '../credentials.ts';
import { networkErrorName } from '../network/error-names.ts';
import type { FeishuNetwork } from '../network/network.ts';
import { appIdOf, parseAuditUpload, parseCredentialWrite, parseSessionWait } from './bodies.ts';
import { record } from './checks.ts';
import { FeishuBotRpcError, REFUSAL_STATUS, type RefusalCode } from './refusal.ts';

export interface FeishuBotRpcOptions {
  readonly credentials: FeishuCredentialStore;
  readonly audit: Pick<FeishuAuditOutbox, 'enqueue'>;
  readonly session: Pick<SessionManager, 'getState' | 'subscribe'>;
  /** Of the settings: the bot answers in it. Asked at every call. */
  readonly locale: () => Language;
  /** Absent: not on this computer. */
  readonly materials?: MaterialSync | undefined;
  readonly network: FeishuNetwork;
  readonly log: Log;
}

/** Copies cloud files, to which an assistant refers, to this computer. */
export interface MaterialSync<Item = unknown> {
  /** Nothing for what is no list of them. */
  itemsOf(value: unknown): readonly Item[] | undefined;
  sync(items: readonly Item[]): Promise<readonly object[]>;
}

interface Route {
  readonly maxBytes?: number;
  answer(body: unknown, response: ServerResponse): object | Promise<object>;
}

const ROOT = '/v1/feishu-bot';
const NETWORK_HTTP = `${ROOT}/network/http`;
const MAX_BODY_BYTES = 16 * 1024;
/** As many events as a call may have, with the longest names in Chinese, take 49 KB. */
const MAX_AUDIT_BYTES = 64 * 1024;
const BODY_TIMEOUT_MS = 10_000;
const SESSION_WAIT_MS = 25_000;
const NO_MATERIALS = 'items must be a list of cloud materials: source, kind and id';
const NETWORK_ERROR_HEADER = 'x-ravk-feishu-network-error';

/** What a call is answered that reaches no route. */
const REFUSALS: Readonly<
  Record<CallerRefusal | CallRefusal, readonly [status: number, code: RefusalCode, message: string]>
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
  const { credentials, audit, session, locale, materials, network, log } = options;
  const person = createIdentityWatch({ session, identityOf, onChange: network.close });
  const isSignedIn = () => person.state.identity !== null;

  function requireSignIn(): void {
    if (!isSignedIn()) refuseSignedOut();
  }

  const routes: ReadonlyMap<string, Route> = new Map<string, Route>([
    [
      `${ROOT}/session`,
      {
        async answer(body, response) {
          if (parseSessionWait(body) === person.state.version) {
            await person.untilChanged(SESSION_WAIT_MS, signalOfLeaving(response));
          }
          return { signedIn: isSignedIn(), version: person.state.version };
        },
      },
    ],
    [
      `${ROOT}/credentials/read`,
      {
        answer(body) {
          const appId = appIdOf(body);
          requireSignIn();
          const appSecret = credentials.read(appId);
          if (appSecret !== undefined) return { appSecret };
          throw new FeishuBotRpcError('not-found', 'no App Secret is stored for this bot');
        },
      },
    ],
    [
      `${ROOT}/credentials/write`,
      {
        answer(body) {
          const { appId, appSecret } = parseCredentialWrite(body);
          requireSignIn();
          if (credentials.write(appId, appSecret)) return {};
          throw new FeishuBotRpcError(
            'encryption-unavailable',
            'this computer cannot encrypt the App Secret',
          );
        },
      },
    ],
    [
      `${ROOT}/credentials/delete`,
      {
        answer(body) {
          credentials.delete(appIdOf(body));
          return {};
        },
      },
    ],
    [
      `${ROOT}/audit`,
      {
        maxBytes: MAX_AUDIT_BYTES,
        answer(body) {
          const events = parseAuditUpload(body);
          // Without a workspace there is nobody to report to either.
          if (!isSignedIn() || !audit.enqueue(events)) refuseSignedOut();
          return { queued: events.length };
        },
      },
    ],
    [`${ROOT}/locale`, { answer: () => ({ language: locale() }) }],
    [
      `${ROOT}/material-sync`,
      {
        async answer(body) {
          const { items: asked } = record(body);
          if (!materials) {
            throw new FeishuBotRpcError('unavailable', 'cloud materials cannot be synced here');
          }
          const items = materials.itemsOf(asked);
          if (!items) throw new FeishuBotRpcError('bad-request', NO_MATERIALS);
          requireSignIn();
          return { entries: await materials.sync(items) };
        },
      },
    ],
  ]);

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
    async answer(request, response, info) {
      const stranger = refusalOfCaller(request, info?.token);
      if (!stranger && request.url?.split('?', 1)[0] === NETWORK_HTTP) {
        return relay(request, response);
      }
      const limitsOf = ({ maxBytes = MAX_BODY_BYTES }: Route) => ({
        maxBytes,
        timeoutMs: BODY_TIMEOUT_MS,
      });
      const call = stranger ?? (await readCall(request, routes, limitsOf));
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
    failed(error, response) {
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
  return `in:${state.user?.id ?? ''}:${state.workspaceSlug ?? ''}`;
}

function refuseSignedOut(): never {
  throw new FeishuBotRpcError('signed-out', `sign in to ${BRAND_SHORT_NAME} first`);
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
