import { isFiniteNumber, isOneOf, isRecord, isText } from '../../common/records.ts';
import { isSessionId } from '../harness-ids.ts';
import { normalizeSitePattern } from './site-pattern.ts';

/** The agent may not go there, may only read there, or may also click and type there. */
export const SITE_TIERS = ['block', 'read', 'operate'] as const;
export type SiteTier = (typeof SITE_TIERS)[number];

/** What a person allows the agent's browser on a site. Times are in milliseconds since 1970. */
export interface SiteRule {
  readonly pattern: string;
  readonly tier: SiteTier;
  readonly source: SiteRuleSource;
  readonly updatedAt: number;
}

export type SiteRuleSource =
  /** Made in the settings. */
  | { readonly kind: 'manual'; readonly at: number }
  /** Made from a conversation, which rules taken over from an earlier version do not name. */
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
