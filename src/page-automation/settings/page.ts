import type { PageChannel } from '../../common/page-channel.ts';
import { createChangeSubscription, requestResult } from '../../common/page-results.ts';
import { parseBrowserChoice } from './browser-choice.ts';
import { type HighRiskSettingsPatch, parseHighRiskSettings } from './high-risk-settings.ts';
import {
  type BrowserChoiceResult,
  browserChoiceChanged,
  browserChoiceRequests,
  type HighRiskSettingsResult,
  highRiskChanged,
  highRiskRequests,
  type SiteRulesResult,
  siteRulesChanged,
  siteRulesRequests,
} from './page-api.ts';
import { parseSiteRule } from './site-rule.ts';

/** The page global `ravkDesktop.siteRules`. Its requests never reject. */
export function createSiteRulesBridge(channel: PageChannel) {
  const request = (send: () => Promise<unknown>): Promise<SiteRulesResult> =>
    requestResult(send, ['invalid-pattern', 'invalid-tier', 'signed-out'], ({ rules }) =>
      Array.isArray(rules)
        ? { ok: true, rules: rules.map(parseSiteRule).filter((rule) => rule !== undefined) }
        : undefined,
    );
  return Object.freeze({
    list: () => request(() => channel.request(siteRulesRequests.list)),
    put: (pattern: string, tier: string) =>
      request(() =>
        channel.request(siteRulesRequests.put, { pattern: String(pattern), tier: String(tier) }),
      ),
    remove: (pattern: string) =>
      request(() => channel.request(siteRulesRequests.remove, { pattern: String(pattern) })),
    onChange: createChangeSubscription(channel, siteRulesChanged, 'website rules'),
  });
}

/** The page global `ravkDesktop.highRisk`. Its requests never reject. */
export function createHighRiskBridge(channel: PageChannel) {
  const request = (send: () => Promise<unknown>): Promise<HighRiskSettingsResult> =>
    requestResult(send, ['invalid-settings', 'signed-out'], (value) => {
      const settings = parseHighRiskSettings(value.settings);
      return settings && { ok: true, settings };
    });
  return Object.freeze({
    get: () => request(() => channel.request(highRiskRequests.get)),
    put: (patch: HighRiskSettingsPatch) =>
      request(() => channel.request(highRiskRequests.put, patch)),
    onChange: createChangeSubscription(channel, highRiskChanged, 'high-risk settings'),
  });
}

/** The page global `ravkDesktop.browserChoice`. Its requests never reject. */
export function createBrowserChoiceBridge(channel: PageChannel) {
  const request = (send: () => Promise<unknown>): Promise<BrowserChoiceResult> =>
    requestResult(send, ['invalid-choice', 'signed-out'], (value) => {
      const choice = parseBrowserChoice(value.choice);
      return choice && { ok: true, choice };
    });
  return Object.freeze({
    get: () => request(() => channel.request(browserChoiceRequests.get)),
    put: (choice: { readonly browser: string }) =>
      request(() =>
        channel.request(browserChoiceRequests.put, { browser: String(Object(choice).browser) }),
      ),
    onChange: createChangeSubscription(channel, browserChoiceChanged, 'browser choice'),
  });
}
