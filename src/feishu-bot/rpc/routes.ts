import type { ServerResponse } from 'node:http';
import { type IdentityWatch, type SessionManager, signedInUserId } from '../../account/index.ts';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import type { Language } from '../../common/language.ts';
import { clientDisconnectSignal } from '../../common/loopback-server.ts';
import { type MaterialSync, materialSyncItemsOf } from '../../skills/index.ts';
import type { FeishuAuditOutbox } from '../audit-outbox.ts';
import type { FeishuCredentialStore } from '../credentials.ts';
import {
  appIdOf,
  parseAuditUpload,
  parseCredentialWrite,
  parseSessionWait,
} from './parse-requests.ts';
import { FeishuBotRpcError } from './rpc-error.ts';
import { record } from './validation.ts';

export interface FeishuRoute {
  /** Size limit for the request body, if it differs from the default. */
  readonly maxBytes?: number;
  /** Returns the result for the bot. Throws a `FeishuBotRpcError` if the request is refused. */
  handle(body: unknown, response: ServerResponse): object | Promise<object>;
}

export interface RouteOptions {
  readonly session: Pick<SessionManager, 'getState'>;
  readonly credentials: FeishuCredentialStore;
  readonly audit: Pick<FeishuAuditOutbox, 'enqueue'>;
  /** Returns the language of the app, in which the bot writes. */
  readonly locale: () => Language;
  readonly materials: Pick<MaterialSync, 'sync'>;
  /** Called with each App Secret that the bot gets or sends, so that no log contains it. */
  readonly hideSecret: (appSecret: string) => void;
}

const SESSION_WAIT_MS = 25_000;
/** The largest valid request, 20 events with the longest Chinese names, has 49 KB. */
const MAX_AUDIT_BYTES = 64 * 1024;

/** Creates the handlers for the bot's requests, by the last part of their path. */
export function createRoutes(
  { session, credentials, audit, locale, materials, hideSecret }: RouteOptions,
  user: IdentityWatch,
): Readonly<Record<string, FeishuRoute>> {
  function requireSignedIn(signedIn = user.state.identity !== null): void {
    if (!signedIn) throwSignedOut();
  }

  /**
   * Returns the id of the signed-in user. Throws while the server has not named the user yet. The
   * bot then waits for the next change of the sign-in state.
   */
  const requireUserId = () => signedInUserId(session) ?? throwSignedOut();

  return {
    session: {
      async handle(body, response) {
        if (parseSessionWait(body) === user.state.version) {
          await user.untilChanged(SESSION_WAIT_MS, clientDisconnectSignal(response));
        }
        return { signedIn: user.state.identity !== null, version: user.state.version };
      },
    },
    'credentials/read': {
      handle(body) {
        const appId = appIdOf(body);
        const appSecret = credentials.read(appId, requireUserId());
        if (appSecret === undefined) {
          throw new FeishuBotRpcError('not-found', 'no App Secret is stored for this bot');
        }
        hideSecret(appSecret);
        return { appSecret };
      },
    },
    'credentials/write': {
      handle(body) {
        const { appId, appSecret } = parseCredentialWrite(body);
        hideSecret(appSecret);
        if (credentials.write(appId, appSecret, requireUserId())) return {};
        const message = 'this computer cannot encrypt the App Secret';
        throw new FeishuBotRpcError('encryption-unavailable', message);
      },
    },
    'credentials/delete': {
      handle(body) {
        // A user whom the server has not named yet must not delete the secret of another one.
        const isSignedIn = user.state.identity !== null;
        credentials.delete(appIdOf(body), isSignedIn ? requireUserId() : null);
        return {};
      },
    },
    audit: {
      maxBytes: MAX_AUDIT_BYTES,
      handle(body) {
        const events = parseAuditUpload(body);
        requireSignedIn(audit.enqueue(events));
        return { queued: events.length };
      },
    },
    locale: { handle: () => ({ language: locale() }) },
    'material-sync': {
      async handle(body) {
        const items = materialSyncItemsOf(record(body).items);
        if (!items) {
          const message = 'items must be a list of cloud materials: source, kind and id';
          throw new FeishuBotRpcError('bad-request', message);
        }
        requireSignedIn();
        return { entries: await materials.sync(items) };
      },
    },
  };
}

function throwSignedOut(): never {
  throw new FeishuBotRpcError('signed-out', `sign in to ${BRAND_SHORT_NAME} first`);
}
