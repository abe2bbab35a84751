import { isFiniteNumber, isOneOf, isRecord } from '../../common/records.ts';
import type { Unsubscribe } from '../../common/signal.ts';
import {
  createOwnerDocument,
  type OwnerSettingsOptions,
  toChangeResult,
} from './owner-document.ts';
import type { SiteRulesResult } from './page-api.ts';
import {
  decideSiteAccess,
  type SiteAccess,
  type SiteDecision,
  siteRuleFor,
} from './site-access.ts';
import { normalizeSitePattern, siteHostOf } from './site-pattern.ts';
import { parseSiteRule, SITE_TIERS, type SiteRule, type SiteRuleSource } from './site-rule.ts';

/**
 * Stores the website rules of the signed-in user: where the agent may go and what it may do there.
 */
export interface SiteRuleStore {
  /** Returns all rules, sorted by pattern. */
  list(): Promise<readonly SiteRule[]>;
  /** Returns the user's rules. Rejects if nobody is signed in, or they cannot be read now. */
  listStored(): Promise<readonly SiteRule[]>;
  decide(hostname: string, access: SiteAccess): Promise<SiteDecision>;
  /**
   * Adds or changes a rule. The arguments of `put` and `remove` are unchecked input from a page.
   */
  put(pattern: unknown, tier: unknown): Promise<SiteRulesResult>;
  remove(pattern: unknown): Promise<SiteRulesResult>;
  /**
   * Adds a rule that lets the agent act on a host, unless a rule for it exists. Returns the rule
   * that applies, even if that blocks the host. Rejects if the rule cannot be stored.
   */
  trust(hostname: string, sessionId: string): Promise<SiteRule>;
  /** Imports the trusted sites of an earlier version. Works once for each user. */
  importLegacyTrust(sites: readonly LegacyTrustedSite[]): Promise<LegacyImport>;
  onChange(listener: () => void): Unsubscribe;
  ownerChanged(): void;
}

export interface LegacyTrustedSite {
  readonly host: string;
  readonly trustedAt: number;
}

export interface LegacyImport {
  readonly imported: number;
  readonly alreadyDone: boolean;
}

interface SiteRules {
  readonly rules: readonly SiteRule[];
  /** Time when the trusted sites of an earlier version were imported. */
  readonly importedAt?: number;
}

const MAX_RULES = 2000;
const NO_RULES: SiteRules = { rules: [] };
const SUBJECT = 'website rules';

export function createSiteRuleStore(options: OwnerSettingsOptions): SiteRuleStore {
  const { owner, log, now = Date.now } = options;
  const document = createOwnerDocument<SiteRules>({
    ...options,
    name: 'site-rules',
    empty: NO_RULES,
    parse: fromDisk,
    serialize: toDisk,
    wording: {
      subject: SUBJECT,
      unreadable: 'website rules could not be read; starting without them',
      movedAside: 'website rules file was unreadable; moved aside and starting empty',
    },
  });
  let hasLoggedSignedOut = false;

  async function current(): Promise<readonly SiteRule[]> {
    const signedIn = owner();
    if (!signedIn && !hasLoggedSignedOut) {
      log('website rules not applied: nobody is signed in; every site counts as unlisted');
    }
    hasLoggedSignedOut = !signedIn;
    return signedIn ? (await document.read(signedIn)).rules : [];
  }

  /** The change must return the same array if there is nothing to store. */
  function changeRules(
    operation: string,
    change: (rules: readonly SiteRule[]) => readonly SiteRule[],
  ): Promise<SiteRulesResult> {
    const stored = document.mutate<SiteRulesResult>((before) => {
      const rules = change(before.rules);
      const value = { ok: true, rules: sorted(rules) } as const;
      return rules === before.rules ? { value } : { next: { ...before, rules }, value };
    });
    return toChangeResult(stored, log, `${SUBJECT} ${operation}`);
  }

  return Object.freeze<SiteRuleStore>({
    list: async () => sorted(await current()),
    listStored: () => document.mutate(({ rules }) => ({ value: sorted(rules) })),
    decide: async (hostname, access) => decideSiteAccess(await current(), hostname, access),

    async put(given, tier) {
      const pattern = normalizeSitePattern(given);
      if (pattern === undefined) return { ok: false, code: 'invalid-pattern' };
      if (!isOneOf(SITE_TIERS, tier)) return { ok: false, code: 'invalid-tier' };
      return changeRules('change', (rules) => {
        const known = rules.find((rule) => rule.pattern === pattern);
        if (known?.tier === tier) return rules;
        if (!known) assertRoom(rules);
        const at = now();
        const source = known?.source ?? { kind: 'manual', at };
        const others = rules.filter((rule) => rule !== known);
        return [...others, { pattern, tier, source, updatedAt: at }];
      });
    },

    async remove(given) {
      const pattern = normalizeSitePattern(given);
      if (pattern === undefined) return { ok: false, code: 'invalid-pattern' };
      return changeRules('removal', (rules) => {
        const others = rules.filter((rule) => rule.pattern !== pattern);
        return others.length === rules.length ? rules : others;
      });
    },

    async trust(hostname, sessionId) {
      const host = trustableHost(hostname);
      if (host === undefined) throw new Error('not a trustable host');
      return document.mutate((before) => {
        const covering = siteRuleFor(before.rules, host);
        if (covering) return { value: covering };
        assertRoom(before.rules);
        const rule = trusted(host, { kind: 'session-trust', at: now(), sessionId });
        return { next: { ...before, rules: [...before.rules, rule] }, value: rule };
      });
    },

    importLegacyTrust: (sites) =>
      document.mutate<LegacyImport>((before) => {
        if (before.importedAt !== undefined) return { value: { imported: 0, alreadyDone: true } };
        const rules = [...before.rules];
        for (const [host, at] of earliestByHost(sites)) {
          if (!siteRuleFor(rules, host)) rules.push(trusted(host, { kind: 'session-trust', at }));
        }
        const imported = rules.length - before.rules.length;
        return { next: { rules, importedAt: now() }, value: { imported, alreadyDone: false } };
      }),

    onChange: document.onChange,
    ownerChanged: document.ownerChanged,
  });
}

/** Skips invalid rules and a second rule for the same pattern. */
function fromDisk({ rules, migrations }: Readonly<Record<string, unknown>>): SiteRules | undefined {
  if (!Array.isArray(rules)) return undefined;
  const byPattern = new Map<string, SiteRule>();
  for (const rule of rules.map(parseSiteRule)) {
    if (rule && !byPattern.has(rule.pattern)) byPattern.set(rule.pattern, rule);
  }
  const importedAt = isRecord(migrations) ? migrations.legacyWorkspaceTrust : undefined;
  return { rules: [...byPattern.values()], ...(isFiniteNumber(importedAt) && { importedAt }) };
}

function toDisk({ rules, importedAt }: SiteRules) {
  return { rules, migrations: { legacyWorkspaceTrust: importedAt } };
}

function sorted(rules: readonly SiteRule[]): readonly SiteRule[] {
  return rules.toSorted((a, b) => a.pattern.localeCompare(b.pattern));
}

function assertRoom(rules: readonly SiteRule[]): void {
  if (rules.length >= MAX_RULES) throw new Error('too many website rules');
}

/** Returns undefined for patterns: trusting one page must not trust its whole domain. */
function trustableHost(hostname: string): string | undefined {
  const pattern = normalizeSitePattern(siteHostOf(hostname));
  return pattern?.startsWith('*.') ? undefined : pattern;
}

function trusted(host: string, source: SiteRuleSource): SiteRule {
  return { pattern: host, tier: 'operate', source, updatedAt: source.at };
}

function earliestByHost(sites: readonly LegacyTrustedSite[]): ReadonlyMap<string, number> {
  const earliest = new Map<string, number>();
  for (const { host, trustedAt } of sites) {
    const trustable = trustableHost(host);
    if (trustable === undefined) continue;
    earliest.set(trustable, Math.min(trustedAt, earliest.get(trustable) ?? trustedAt));
  }
  return earliest;
}
