import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { createIdentityWatch } from '../../account/index.ts';
import type { SessionManager, SessionState } from '../../account/session.ts';
import type { Log } from '../../common/log.ts';
import type { LoopbackConnection } from '../../common/loopback.ts';
import {
  clientDisconnectSignal,
  createLoopbackServer,
  type LoopbackServer,
  readBody,
  refusalOfCaller,
  sendJson,
} from '../../common/loopback-server.ts';
import { isRecord, parseJson } from '../../common/records.ts';
import { sha256Of } from '../../common/sha256.ts';
import { isSourceId, parseWorkflowSourceWrite } from './workflow-source.ts';
import {
  openWorkflowSources,
  SourceRpcError,
  type WorkflowSourceStoreOptions,
  type WorkflowSources,
} from './workflow-source-store.ts';

export interface WorkflowSourceRpcOptions extends WorkflowSourceStoreOptions {
  readonly session: Pick<SessionManager, 'getState' | 'subscribe'>;
  readonly log: Log;
  readonly timeouts?: {
    /** Longest pause while a request body arrives, in milliseconds. */
    readonly body?: number;
    /** Longest wait for a change of the owner, in milliseconds. */
    readonly poll?: number;
  };
}

export interface WorkflowSourceRpc extends Omit<LoopbackServer<LoopbackConnection>, 'renew'> {
  readonly url: string | undefined;
}

const ROUTE = '/v1/workflow-sources/';
const MAX_BODY_BYTES = 16_384;

/**
 * Creates the server through which the harness uses the database connections that the user has
 * entered, including their passwords.
 */
export function createWorkflowSourceRpc(options: WorkflowSourceRpcOptions): WorkflowSourceRpc {
  const { session, log, timeouts = {} } = options;
  const { body: bodyTimeoutMs = 10_000, poll: pollTimeoutMs = 25_000 } = timeouts;
  const token = randomBytes(32).toString('hex');
  /** The user whose sources are served. */
  const owner = createIdentityWatch({ session, identityOf });

  const server = createLoopbackServer<LoopbackConnection>({
    log: (line) => log(`[workflows] ${line}`),
    opened(port) {
      owner.start();
      return { port, token };
    },
    closing: owner.stop,
    async handleRequest(request, response) {
      checkCaller(request);
      const body = await readJson(request);
      if (request.url === `${ROUTE}state`) {
        if (knownVersion(body) === owner.state.version) {
          await owner.untilChanged(pollTimeoutMs, clientDisconnectSignal(response));
        }
        return sendJson(response, 200, owner.state);
      }
      // Nothing is awaited from here to the response, so neither the owner nor the file can change.
      sendJson(response, 200, handleSourceRequest(request, body));
    },
    handleError(error, response) {
      if (error instanceof SourceRpcError) {
        return sendJson(response, error.status, { code: error.code });
      }
      const name = error instanceof Error ? error.name : 'unknown';
      log(`workflows source RPC failed: ${name}`);
      sendJson(response, 500, { code: 'internal' });
    },
  });

  function checkCaller(request: IncomingMessage): void {
    const { method, headers } = request;
    const presented = headers.authorization?.replace(/^Bearer /, '') ?? '';
    if (headers.origin || refusalOfCaller(request, token, presented)) {
      throw new SourceRpcError('unauthorized', 401);
    }
    if (method !== 'POST') throw new SourceRpcError('invalid_request', 405);
  }

  async function readJson(request: IncomingMessage): Promise<unknown> {
    // Without a "timeout" listener, Node closes a connection that is silent for this long.
    request.socket.setTimeout(bodyTimeoutMs);
    const body = await readBody(request, { maxBytes: MAX_BODY_BYTES });
    request.socket.setTimeout(0);
    if (body === 'too-large') throw new SourceRpcError('body_too_large', 413);
    if (typeof body === 'string') throwInvalidRequest();
    return (parseJson(String(Buffer.concat(body))) ?? throwInvalidRequest()).value;
  }

  function handleSourceRequest({ url = '', headers }: IncomingMessage, body: unknown): unknown {
    const { identity, version } = owner.state;
    if (identity === null) throw new SourceRpcError('signed_out', 403);
    if (
      headers['x-orvane-workflow-owner'] !== identity ||
      headers['x-orvane-workflow-version'] !== String(version)
    ) {
      throw new SourceRpcError('identity_changed', 409);
    }
    const sources = openWorkflowSources(options, identity);
    const route = ROUTES.get(url);
    if (!route) throw new SourceRpcError('not_found', 404);
    return route(sources, body);
  }

  return Object.freeze<WorkflowSourceRpc>({
    get info() {
      return server.info;
    },
    get url() {
      return server.info && `http://127.0.0.1:${server.info.port}`;
    },
    start: server.start,
    stop: server.stop,
  });
}

/** Requests about the sources of the current owner. */
const ROUTES = new Map<string, (sources: WorkflowSources, body: unknown) => unknown>([
  [
    `${ROUTE}list`,
    (sources, body) => {
      onlyMember(body);
      return sources.list().map(({ id, label }) => ({ id, label }));
    },
  ],
  [`${ROUTE}read`, (sources, body) => sources.read(sourceId(body))],
  [
    `${ROUTE}settings`,
    (sources, body) => {
      const { password, ...settings } = sources.read(sourceId(body));
      return settings;
    },
  ],
  [
    `${ROUTE}write`,
    (sources, body) => {
      const { id, label } = sources.write(parseWorkflowSourceWrite(body) ?? throwInvalidRequest());
      return { id, label };
    },
  ],
  [
    `${ROUTE}delete`,
    (sources, body) => {
      sources.delete(sourceId(body));
      return { deleted: true };
    },
  ],
]);

/**
 * Returns an id for the user in the workspace, because sources belong to both. Null if one is
 * unknown.
 */
function identityOf(state: SessionState): string | null {
  if (state.status !== 'signed-in' || !state.user?.id || !state.workspaceSlug) return null;
  return sha256Of(JSON.stringify([state.user.id, state.workspaceSlug]));
}

function knownVersion(body: unknown): unknown {
  const since = onlyMember(body, 'since');
  return since === undefined || Number.isInteger(since) ? since : throwInvalidRequest();
}

function sourceId(body: unknown): string {
  const id = onlyMember(body, 'id');
  return isSourceId(id) ? id : throwInvalidRequest();
}

/** Returns the member of this name. Rejects a body that is not an object or has other members. */
function onlyMember(body: unknown, name = ''): unknown {
  if (!isRecord(body) || Object.keys(body).some((key) => key !== name)) throwInvalidRequest();
  return body[name];
}

function throwInvalidRequest(): never {
  throw new SourceRpcError('invalid_request', 400);
}
