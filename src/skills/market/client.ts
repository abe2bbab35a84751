import {
  type AppServerAccess,
  type AppServerRequest,
  askAppServer,
  authorizedScope,
  sendAuthorized,
  sendBounded,
} from '../../account/index.ts';
import { isSecureAddress } from '../../common/page-address.ts';
import {
  isRecord,
  isText,
  nonEmptyText,
  parseEach,
  parseJsonObject,
} from '../../common/records.ts';
import type { SkillFile } from '../archives/content-hash.ts';
import { storedZip } from '../archives/stored-zip.ts';
import {
  type DownloadGrant,
  type MarketFailureKind,
  type MarketResult,
  parseMarketDetail,
  parseMarketPage,
  type SkillMarketDetail,
  type SkillMarketPage,
  type SkillMarketQuery,
} from './records.ts';

export interface SkillMarketClient {
  list(query?: SkillMarketQuery): Promise<MarketResult<SkillMarketPage>>;
  detail(skillId: string): Promise<MarketResult<SkillMarketDetail>>;
  requestDownload(skillId: string, contentHash: string): Promise<MarketResult<DownloadGrant>>;
  /** The skill's files as a ZIP archive. */
  downloadBundle(skillId: string, contentHash: string): Promise<MarketResult<Uint8Array>>;
}

/** Of a whole skill, over a slow connection. */
const DOWNLOAD_TIMEOUT_MS = 60_000;

/** The workspace's skill market on the app server. */
export function createSkillMarketClient(access: AppServerAccess): SkillMarketClient {
  const { appOrigin, session, request } = access;

  async function ask<Value>(
    asked: AppServerRequest,
    parse: (body: Readonly<Record<string, unknown>>) => Value | undefined,
  ): Promise<MarketResult<Value>> {
    const answer = await askAppServer(access, {
      ...asked,
      path: ['skill-market', ...asked.path],
      renewsToken: false,
    });
    if (answer.kind === 'signed-out') return { kind: 'signed-out' };
    if (answer.kind !== 'answered') return { kind: 'network-error' };
    return resultOf(answer.status, answer.body, parse);
  }

  /** With the address, which stays in this process. */
  function requestGrant(skillId: string, contentHash: string) {
    return ask(
      { method: 'POST', path: [skillId, 'download-grants'], body: { contentHash } },
      parseGrant,
    );
  }

  return Object.freeze<SkillMarketClient>({
    list({ q, category, cursor, limit } = {}) {
      const query = {
        q: q || undefined,
        category: category || undefined,
        cursor: cursor || undefined,
        limit,
      };
      return ask({ path: [], query }, parseMarketPage);
    },
    detail: (skillId) => ask({ path: [skillId] }, parseMarketDetail),
    async requestDownload(skillId, requested) {
      const grant = await requestGrant(skillId, requested);
      if (grant.kind !== 'ok') return grant;
      const { contentHash, expiresAt } = grant.value;
      return { kind: 'ok', value: { contentHash, expiresAt } };
    },
    async downloadBundle(skillId, contentHash) {
      const scope = authorizedScope(session, appOrigin);
      if (!scope) return { kind: 'signed-out' };
      const grant = await requestGrant(skillId, contentHash);
      if (grant.kind !== 'ok') return grant;
      const { url } = grant.value;
      // The person's token goes along, and nobody on the way may read it.
      const isSafe = isSecureAddress(url) || URL.parse(url)?.origin === new URL(appOrigin).origin;
      if (grant.value.contentHash !== contentHash || !isSafe) return { kind: 'invalid-response' };

      const timeoutMs = DOWNLOAD_TIMEOUT_MS;
      const result = await sendAuthorized({
        session,
        stillCurrent: scope.stillCurrent,
        send: (accessToken) => sendBounded({ request, url, method: 'GET', accessToken, timeoutMs }),
        unauthorized: () => false,
      }).catch(() => undefined);
      if (result?.kind === 'signed-out') return result;
      // Without a result, no token could be had.
      if (result?.answer.kind !== 'answered') return { kind: 'network-error' };
      const { answer } = result;
      return resultOf(answer.status, parseJsonObject(answer.body), (body) =>
        archiveDistributedFiles(body, contentHash),
      );
    },
  });
}

function resultOf<Value>(
  status: number,
  body: Readonly<Record<string, unknown>> | null,
  parse: (body: Readonly<Record<string, unknown>>) => Value | undefined,
): MarketResult<Value> {
  if (status < 200 || status > 299) return { kind: failure(status) };
  const value = body ? parse(body) : undefined;
  return value === undefined ? { kind: 'invalid-response' } : { kind: 'ok', value };
}

const FAILURES = new Map<number, MarketFailureKind>([
  [401, 'unauthorized'],
  [403, 'forbidden'],
  [404, 'not-found'],
  [409, 'stale'],
]);

function failure(status: number): MarketFailureKind {
  return FAILURES.get(status) ?? (status >= 500 ? 'server-error' : 'invalid-response');
}

function parseGrant(body: Readonly<Record<string, unknown>>) {
  const contentHash = nonEmptyText(body.contentHash);
  const expiresAt = nonEmptyText(body.expiresAt);
  const url = nonEmptyText(body.url);
  if (!contentHash || !expiresAt || !url || !URL.canParse(url)) return undefined;
  return { contentHash, expiresAt, url };
}

/** Packs the files that the market sends, so that they pass the checks of any archive. */
function archiveDistributedFiles(
  { contentHash, files }: Readonly<Record<string, unknown>>,
  expectedHash: string,
): Uint8Array | undefined {
  if (contentHash !== expectedHash) return undefined;
  const packed = parseEach(files, parseDistributedFile);
  return packed && storedZip(packed);
}

function parseDistributedFile(value: unknown): SkillFile | undefined {
  if (!isRecord(value) || !isText(value.content)) return undefined;
  const path = nonEmptyText(value.path);
  return path === undefined ? undefined : { path, content: Buffer.from(value.content) };
}
