import { randomBytes } from 'node:crypto';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { LoopbackConnection } from '../../common/loopback.ts';
import {
  clientDisconnectSignal,
  createLoopbackServer,
  keepResponseAlive,
  type LoopbackServer,
  readBody,
  refusalOfCaller,
  sendJson,
} from '../../common/loopback-server.ts';
import { parseJson } from '../../common/records.ts';

export interface MyFilesRpcOptions {
  /** Handles a request of the harness. Resolves to a record with a `kind`. */
  execute(request: unknown, signal: AbortSignal): Promise<object>;
  readonly log: Log;
}

const PATH = '/v1/my-files';
const MAX_BODY_BYTES = 25 * 1024 * 1024;
const BODY_TIMEOUT_MS = 15_000;
const HEADERS_TIMEOUT_MS = 10_000;

/** Creates the server through which the harness uses the user's cloud files. */
export function createMyFilesRpcServer(
  options: MyFilesRpcOptions,
): LoopbackServer<LoopbackConnection> {
  const log: Log = (line) => options.log(`[my-files] ${line}`);

  return createLoopbackServer<LoopbackConnection>({
    headersTimeout: HEADERS_TIMEOUT_MS,
    requestTimeout: BODY_TIMEOUT_MS,
    log,
    opened: (port) => ({ port, token: randomBytes(32).toString('hex') }),
    async handleRequest(request, response, info) {
      const { method, url, headers } = request;
      const secret = info && `Bearer ${info.token}`;
      if (!info || refusalOfCaller(request, secret, headers.authorization ?? '')) {
        return sendJson(response, 401, { kind: 'unauthorized' });
      }
      // Web pages send an origin, and may use a host name of their own for this machine.
      if (headers.origin !== undefined || headers.host !== `127.0.0.1:${info.port}`) {
        return sendJson(response, 403, { kind: 'forbidden' });
      }
      if (method !== 'POST' || url !== PATH) return sendJson(response, 404, { kind: 'not-found' });

      const limits = { maxBytes: MAX_BODY_BYTES, timeoutMs: BODY_TIMEOUT_MS };
      const body = await readBody(request, limits);
      if (body === 'late') return sendJson(response, 408, { kind: 'request-timeout' });
      if (body === 'too-large') return sendJson(response, 413, { kind: 'too-large' });
      if (body === 'broken') return sendJson(response, 500, { kind: 'failed' });
      const parsed = parseJson(String(Buffer.concat(body)));
      if (!parsed) return sendJson(response, 400, { kind: 'bad-request' });
      keepResponseAlive(response);
      sendJson(
        response,
        200,
        await options.execute(parsed.value, clientDisconnectSignal(response)),
      );
    },
    handleError(error, response) {
      log(`a request failed; error=${errorClassOf(error)}`);
      sendJson(response, 500, { kind: 'failed' });
    },
  });
}
