import type { PageRequestRegistry, SendPush } from '../../common/page-channel.ts';
import { isRecord } from '../../common/records.ts';
import type { BrowserChoiceStore } from './browser-choice-store.ts';
import type { HighRiskSettingsStore } from './high-risk-settings-store.ts';
import {
  browserChoiceChanged,
  browserChoiceRequests,
  highRiskChanged,
  highRiskRequests,
  siteRulesChanged,
  siteRulesRequests,
} from './page-api.ts';
import type { SiteRuleStore } from './site-rule-store.ts';

interface Page {
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
}

export function registerSiteRulesIpcHandlers({ requests, push }: Page, store: SiteRuleStore): void {
  requests.handle(siteRulesRequests.list, async () => ({
    ok: true as const,
    rules: await store.list(),
  }));
  requests.handle(siteRulesRequests.put, ([rule]) => {
    const { pattern, tier } = isRecord(rule) ? rule : {};
    return store.put(pattern, tier);
  });
  requests.handle(siteRulesRequests.remove, ([rule]) =>
    store.remove(isRecord(rule) ? rule.pattern : undefined),
  );
  store.onChange(() => push(siteRulesChanged));
}

export function registerHighRiskIpcHandlers(
  { requests, push }: Page,
  store: HighRiskSettingsStore,
): void {
  requests.handle(highRiskRequests.get, async () => ({
    ok: true as const,
    settings: await store.get(),
  }));
  requests.handle(highRiskRequests.put, ([patch]) => store.put(patch));
  store.onChange(() => push(highRiskChanged));
}

export function registerBrowserChoiceIpcHandlers(
  { requests, push }: Page,
  store: BrowserChoiceStore,
): void {
  requests.handle(browserChoiceRequests.get, async () => ({
    ok: true as const,
    choice: await store.get(),
  }));
  requests.handle(browserChoiceRequests.put, ([choice]) => store.put(choice));
  store.onChange(() => push(browserChoiceChanged));
}
