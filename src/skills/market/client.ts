import {
  type AppServerAccess,
  type AppServerRequest,
  askAppServer,
  parseServerAddress,
  type ServerAddressRequest,
} from '../../account/index.ts';
import { isRecord, isText, nonEmptyText, parseEach } from '../../common/records.ts';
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
  /** Downloads a version of a skill as a ZIP archive. */
  downloadBundle(skillId: string, contentHash: string): Promise<MarketResult<Uint8Array>>;
}

/** Timeout for a download that receives no data. */
const STALL_MS = 60_000;
const MARKET_PATH = 'skill-market';

/** Creates the client of the workspace's skill market on the app server. */
export function createSkillMarketClient(access: AppServerAccess): SkillMarketClient {
  async function ask<Value>(
    asked: AppServerRequest | ServerAddressRequest,
    parse: (body: Readonly<Record<string, unknown>>) => Value | undefined,
  ): Promise<MarketResult<Value>> {
    const response = await askAppServer(access, { ...asked, renewsToken: false });
    if (response.kind === 'signed-out') return { kind: 'signed-out' };
    if (response.kind !== 'answered') return { kind: 'network-error' };
    if (!response.ok) return { kind: failure(response.status) };
    const value = response.body ? parse(response.body) : undefined;
    return value === undefined ? { kind: 'invalid-response' } : { kind: 'ok', value };
  }

  /** Returns the download address too, which never leaves this process. */
  function requestGrant(skillId: string, contentHash: string) {
    const path = [MARKET_PATH, skillId, 'download-grants'];
    return ask({ method: 'POST', path, body: { contentHash } }, parseGrant);
  }

  return Object.freeze<SkillMarketClient>({
    list({ q, category, cursor, limit } = {}) {
      const query = {
        q: q || undefined,
        category: category || undefined,
        cursor: cursor || undefined,
        limit,
      };
      return ask({ path: [MARKET_PATH], query }, parseMarketPage);
    },
    detail: (skillId) => ask({ path: [MARKET_PATH, skillId] }, parseMarketDetail),
    async requestDownload(skillId, requested) {
      const grant = await requestGrant(skillId, requested);
      if (grant.kind !== 'ok') return grant;
      const { contentHash, expiresAt } = grant.value;
      return { kind: 'ok', value: { contentHash, expiresAt } };
    },
    async downloadBundle(skillId, contentHash) {
      const grant = await requestGrant(skillId, contentHash);
      if (grant.kind !== 'ok') return grant;
      const address = parseServerAddress(grant.value.url, access.appOrigin);
      if (grant.value.contentHash !== contentHash || !address) return { kind: 'invalid-response' };
      return ask({ address, timeoutMs: STALL_MS, limitsSilence: true }, (body) =>
        archiveDistributedFiles(body, contentHash),
      );
    },
  });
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

/** Packs the files from the market into an archive, so that they pass the same checks as others. */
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
