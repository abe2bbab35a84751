import { isRecord, parseSome } from '../common/records.ts';
import {
  DEFAULT_HIGH_RISK_KEYWORDS,
  mergeHighRiskKeywords,
  parseHighRiskKeywords,
} from '../page-automation/settings/high-risk-settings.ts';
import { siteRuleFor } from '../page-automation/settings/site-access.ts';
import { normalizeSitePattern, siteHostOf } from '../page-automation/settings/site-pattern.ts';
import { parseSiteRule, SITE_TIERS, type SiteRule } from '../page-automation/settings/site-rule.ts';
import { Refusal } from './refusal.ts';

/** The website rules and high-risk words that apply in this Chrome. */
export interface SiteSettings {
  readonly rules: readonly SiteRule[];
  readonly keywords: readonly string[];
  /** Present if the app's own settings were imported. */
  readonly migration?: MigrationCounts | undefined;
}

interface MigrationCounts {
  readonly added: number;
  readonly tightened: number;
  readonly keywordsAdded: number;
}

const KEY = 'siteSettings';
const VERSION = 1;
const MAX_RULES = 2000;

export async function readSiteSettings(): Promise<SiteSettings> {
  const stored = await chrome.storage.local.get(KEY);
  return parseSiteSettings(stored[KEY]);
}

/** Changes the settings. Changes of the worker and the settings page run one after the other. */
export async function changeSiteSettings(
  change: (settings: SiteSettings) => SiteSettings,
): Promise<SiteSettings> {
  return navigator.locks.request(KEY, async () => {
    const before = await readSiteSettings();
    const after = change(before);
    if (after.rules.length > MAX_RULES) throw new Refusal('too-many-rules');
    if (after !== before) await chrome.storage.local.set({ [KEY]: after });
    return after;
  });
}

export function onSiteSettings(listener: (settings: SiteSettings) => void): void {
  chrome.storage.local.onChanged.addListener((changes) => {
    const change = changes[KEY];
    if (change) listener(parseSiteSettings(change.newValue));
  });
}

function parseSiteSettings(value: unknown): SiteSettings {
  const { rules, keywords, migration } = isRecord(value) ? value : {};
  return {
    rules: parseSome(rules, parseSiteRule),
    keywords: parseHighRiskKeywords(keywords) ?? DEFAULT_HIGH_RISK_KEYWORDS,
    migration: isRecord(migration) ? (migration as unknown as MigrationCounts) : undefined,
  };
}

/** Returns the settings in the app's format. */
export function describeSiteSettings({ rules, keywords, migration }: SiteSettings) {
  return { settings: { version: VERSION, rules, keywords }, migrated: migration !== undefined };
}

/** Imports the app's settings once. Of two rules for the same site, the stricter one remains. */
export async function migrateSiteSettings(sent: {
  readonly rules: unknown;
  readonly keywords: unknown;
}) {
  let alreadyDone = true;
  const settings = await changeSiteSettings((own) => {
    if (own.migration) return own;
    alreadyDone = false;
    const rules = new Map(own.rules.map((rule) => [rule.pattern, rule]));
    let added = 0;
    let tightened = 0;
    for (const rule of parseSome(sent.rules, parseSiteRule)) {
      const known = rules.get(rule.pattern);
      if (known && strictness(known) >= strictness(rule)) continue;
      if (known) tightened += 1;
      else added += 1;
      rules.set(rule.pattern, rule);
    }
    const wanted = Array.isArray(sent.keywords) ? sent.keywords : [];
    const keywords = mergeHighRiskKeywords(wanted, own.keywords);
    const keywordsAdded = keywords.filter((keyword) => !own.keywords.includes(keyword)).length;
    return { rules: [...rules.values()], keywords, migration: { added, tightened, keywordsAdded } };
  });
  return { ...describeSiteSettings(settings), alreadyDone, counts: settings.migration };
}

const strictness = ({ tier }: SiteRule) => -SITE_TIERS.indexOf(tier);

/** Allows the agent to act on a site that has no rule yet. Returns the rule that applies. */
export async function trustSite({ host, sessionId }: { host: string; sessionId: string }) {
  const pattern = normalizeSitePattern(host);
  if (pattern === undefined) throw new Refusal('invalid-host');
  const at = Date.now();
  const source = { kind: 'session-trust', at, sessionId } as const;
  const settings = await changeSiteSettings((own) => {
    if (siteRuleFor(own.rules, siteHostOf(host))) return own;
    return { ...own, rules: [...own.rules, { pattern, tier: 'operate', source, updatedAt: at }] };
  });
  const rule = siteRuleFor(settings.rules, siteHostOf(host));
  return { ...describeSiteSettings(settings), rule };
}
