import {
  isCount,
  isRecord,
  isText,
  isTextList,
  nonEmptyText,
  parseEach,
} from '../../common/records.ts';
import type { WorkspaceAssistantSkill } from '../assistants/records.ts';

/** An entry of the workspace's skill market. */
export interface SkillMarketItem {
  readonly skillId: string;
  readonly name: string;
  readonly description: string;
  readonly category: string;
  readonly capabilities: readonly string[];
  /** Hash of the current version, in the market's format. */
  readonly contentHash: string;
  readonly byteSize: number;
  readonly fileCount: number;
  readonly updatedAt: string;
}

export interface SkillMarketFile {
  readonly path: string;
  readonly byteSize: number;
}

export interface SkillMarketDetail {
  readonly item: SkillMarketItem;
  readonly files: readonly SkillMarketFile[];
}

/** Temporary permission to download one version of a skill. */
export interface DownloadGrant {
  readonly contentHash: string;
  readonly expiresAt: string;
}

/** An installed market skill. */
export interface ManagedSkillRecord {
  readonly skillId: string;
  /** Name in the market at the time of the installation. */
  readonly displayName: string;
  /** 64 lower-case hexadecimal digits. */
  readonly contentHash: string;
  readonly managedDirectory: string;
  /** ISO date. */
  readonly installedAt: string;
}

export interface SkillMarketQuery {
  readonly q?: string | undefined;
  readonly category?: string | undefined;
  readonly cursor?: string | undefined;
  readonly limit?: number | undefined;
}

export interface SkillMarketPage {
  readonly items: readonly SkillMarketItem[];
  readonly categories: readonly string[];
  readonly nextCursor: string | null;
}

export type MarketFailureKind =
  | 'signed-out'
  | 'network-error'
  | 'unauthorized'
  | 'forbidden'
  | 'not-found'
  /** The market now has another version. */
  | 'stale'
  | 'server-error'
  | 'invalid-response';

export type MarketResult<Value> =
  { readonly kind: 'ok'; readonly value: Value } | { readonly kind: MarketFailureKind };

export type ManagedSkillInstallReason = 'bundle-invalid' | 'hash-mismatch' | 'directory-conflict';

export type SkillInstallResult =
  /** The agent can use the skill from its next step on. */
  | MarketResult<{ readonly effective: 'next-model-step' }>
  | {
      readonly kind: 'install-failed';
      readonly reason: ManagedSkillInstallReason | 'write-failed';
    };

/** Result for one skill that an assistant needs. */
export type WorkspaceSkillOutcome = WorkspaceAssistantSkill &
  (
    | {
        /** 'local-override': the user has an own skill with this name, which is used instead. */
        readonly outcome: 'local-override' | 'present' | 'installed';
      }
    | { readonly outcome: 'failed'; readonly reason: string }
  );

export type EnsureSkillsResult =
  | {
      readonly kind: 'ok';
      readonly value: { readonly skills: readonly WorkspaceSkillOutcome[] };
    }
  /** 'unknown': the list of assistants cannot be read. */
  | { readonly kind: 'unknown' | 'not-found' | 'local-failed' };

/** Returns undefined if any field is invalid. */
function parseMarketItem(value: unknown): SkillMarketItem | undefined {
  if (!isRecord(value)) return undefined;
  const { description, capabilities, byteSize, fileCount } = value;
  const skillId = nonEmptyText(value.skillId);
  const name = nonEmptyText(value.name);
  const category = nonEmptyText(value.category);
  const contentHash = nonEmptyText(value.contentHash);
  const updatedAt = nonEmptyText(value.updatedAt);
  if (!skillId || !name || !category || !contentHash || !updatedAt) return undefined;
  if (!isText(description) || !isTextList(capabilities)) return undefined;
  if (!isCount(byteSize) || !isCount(fileCount)) return undefined;
  return {
    skillId,
    name,
    description,
    category,
    capabilities,
    contentHash,
    byteSize,
    fileCount,
    updatedAt,
  };
}

export function parseMarketPage(
  body: Readonly<Record<string, unknown>>,
): SkillMarketPage | undefined {
  const { categories, nextCursor } = body;
  const items = parseEach(body.items, parseMarketItem);
  if (!items || !isTextList(categories)) return undefined;
  if (nextCursor !== null && !isText(nextCursor)) return undefined;
  return { items, categories, nextCursor };
}

export function parseMarketDetail(
  body: Readonly<Record<string, unknown>>,
): SkillMarketDetail | undefined {
  const item = parseMarketItem(body.item);
  const files = parseEach(body.files, parseMarketFile);
  return item && files && { item, files };
}

function parseMarketFile(value: unknown): SkillMarketFile | undefined {
  if (!isRecord(value)) return undefined;
  const path = nonEmptyText(value.path);
  return path && isCount(value.byteSize) ? { path, byteSize: value.byteSize } : undefined;
}
