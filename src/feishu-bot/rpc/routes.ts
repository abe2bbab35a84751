import type { ServerResponse } from 'node:http';
import type { IdentityWatch } from '../../account/index.ts';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import type { Language } from '../../common/language.ts';
import { clientDisconnectSignal } from '../../common/loopback-server.ts';
import { type MaterialSync, materialSyncItemsOf } from '../../skills/index.ts';
import type { FeishuAuditOutbox } from '../audit-outbox.ts';
import type { FeishuCredentialStore } from '../credentials.ts';
import { appIdOf, parseAuditUpload, parseCredentialWrite, parseSessionWait } from './bodies.ts';
import { FeishuBotRpcError } from './refusal.ts';
import { record } from './validation.ts';

export interface FeishuRoute {
  /** Of the body, when it may be longer than others. */
  readonly maxBytes?: number;
  /** Throws a `FeishuBotRpcError` for what cannot be had. */
  answer(body: unknown, response: ServerResponse): object | Promise<object>;
}

export interface RouteOptions {
  readonly credentials: FeishuCredentialStore;
  readonly audit: Pick<FeishuAuditOutbox, 'enqueue'>;
  /** Of the settings: the bot answers in it. Asked at every call. */
  readonly locale: () => Language;
  readonly materials: Pick<MaterialSync, 'sync'>;
}

const SESSION_WAIT_MS = 25_000;
/** As many events as a call may have, with the longest names in Chinese, take 49 KB. */
const MAX_AUDIT_BYTES = 64 * 1024;

/** What the bot can ask for, by the end of its path. */
export function createRoutes(
  { credentials, audit, locale, materials }: RouteOptions,
  person: IdentityWatch,
): Readonly<Record<string, FeishuRoute>> {
  function requirePerson(there = person.state.identity !== null): void {
    if (there) return;
    throw new FeishuBotRpcError('signed-out', `sign in to ${BRAND_SHORT_NAME} first`);
  }

  return {
    session: {
      async answer(body, response) {
        if (parseSessionWait(body) === person.state.version) {
          await person.untilChanged(SESSION_WAIT_MS, clientDisconnectSignal(response));
        }
        return { signedIn: person.state.identity !== null, version: person.state.version };
      },
    },
    'credentials/read': {
      answer(body) {
        const appId = appIdOf(body);
        requirePerson();
        const appSecret = credentials.read(appId);
        if (appSecret !== undefined) return { appSecret };
        throw new FeishuBotRpcError('not-found', 'no App Secret is stored for this bot');
      },
    },
    'credentials/write': {
      answer(body) {
        const { appId, appSecret } = parseCredentialWrite(body);
        requirePerson();
        if (credentials.write(appId, appSecret)) return {};
        const problem = 'this computer cannot encrypt the App Secret';
        throw new FeishuBotRpcError('encryption-unavailable', problem);
      },
    },
    'credentials/delete': {
      answer(body) {
        credentials.delete(appIdOf(body));
        return {};
      },
    },
    audit: {
      maxBytes: MAX_AUDIT_BYTES,
      answer(body) {
        const events = parseAuditUpload(body);
        requirePerson(audit.enqueue(events));
        return { queued: events.length };
      },
    },
    locale: { answer: () => ({ language: locale() }) },
    'material-sync': {
      async answer(body) {
        const items = materialSyncItemsOf(record(body).items);
        if (!items) {
          const problem = 'items must be a list of cloud materials: source, kind and id';
          throw new FeishuBotRpcError('bad-request', problem);
        }
        requirePerson();
        return { entries: await materials.sync(items) };
      },
    },
  };
}
