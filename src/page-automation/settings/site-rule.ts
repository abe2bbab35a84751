import { isFiniteNumber, isOneOf, isRecord, isText } from '../../common/records.ts';
import { isSessionId } from '../harness-ids.ts';
import { normalizeSitePattern } from './site-pattern.ts';

/** Allows the agent nothing, only reading, or also clicking and typing. */
export const SITE_TIERS = ['block', 'read', 'operate'] as const;
export type SiteTier = (typeof SITE_TIERS)[number];

/** Permission of the agent on a website. Times are in milliseconds since 1970. */
export interface SiteRule {
  readonly pattern: string;
  readonly tier: SiteTier;
  readonly source: SiteRuleSource;
  readonly updatedAt: number;
}

export type SiteRuleSource =
  /** Added in the settings. */
  | { readonly kind: 'manual'; readonly at: number }
  /** Added from a conversation. Rules imported from an earlier version have no session ID. */
  | { readonly kind: 'session-trust'; readonly at: number; readonly sessionId?: string };

export function parseSiteRule(value: unknown): SiteRule | undefined {
  if (!isRecord(value)) return undefined;
  const { pattern, tier, updatedAt } = value;
  const source = parseSource(value.source);
  if (!isText(pattern) || normalizeSitePattern(pattern) !== pattern) return undefined;
  if (!isOneOf(SITE_TIERS, tier) || !source || !isFiniteNumber(updatedAt)) return undefined;
  return { pattern, tier, source, updatedAt };
}

function parseSource(value: unknown): SiteRuleSource | undefined {
  if (!isRecord(value) || !isFiniteNumber(value.at)) return undefined;
  const { kind, at, sessionId } = value;
  if (kind === 'manual') return { kind, at };
  if (kind !== 'session-trust') return undefined;
  if (sessionId === undefined) return { kind, at };
  return isSessionId(sessionId) ? { kind, at, sessionId } : undefined;
}
