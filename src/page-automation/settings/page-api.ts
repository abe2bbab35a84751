import { pagePush, pageRequest } from '../../common/page-channel.ts';
import type { BrowserChoice } from './browser-choice.ts';
import type { HighRiskSettings, HighRiskSettingsPatch } from './high-risk-settings.ts';
import type { SiteRule } from './site-rule.ts';

export interface SettingsRefusal<Code extends string> {
  readonly ok: false;
  /** "unavailable" means that the settings could not be read or written. */
  readonly code: Code | 'signed-out' | 'unavailable';
}

export type SiteRulesResult =
  | { readonly ok: true; readonly rules: readonly SiteRule[] }
  | SettingsRefusal<'invalid-pattern' | 'invalid-tier'>;

export type HighRiskSettingsResult =
  { readonly ok: true; readonly settings: HighRiskSettings } | SettingsRefusal<'invalid-settings'>;

export type BrowserChoiceResult =
  { readonly ok: true; readonly choice: BrowserChoice } | SettingsRefusal<'invalid-choice'>;

/** Each request returns the current rules. */
export const siteRulesRequests = {
  list: pageRequest<[], SiteRulesResult>('ravk-desktop:site-rules-list', 'harness-page'),
  put: pageRequest<[rule: { readonly pattern: string; readonly tier: string }], SiteRulesResult>(
    'ravk-desktop:site-rules-put',
    'harness-page',
    1,
  ),
  remove: pageRequest<[rule: { readonly pattern: string }], SiteRulesResult>(
    'ravk-desktop:site-rules-remove',
    'harness-page',
    1,
  ),
} as const;

export const highRiskRequests = {
  get: pageRequest<[], HighRiskSettingsResult>('ravk-desktop:high-risk-get', 'harness-page'),
  put: pageRequest<[patch: HighRiskSettingsPatch], HighRiskSettingsResult>(
    'ravk-desktop:high-risk-put',
    'harness-page',
    1,
  ),
} as const;

export const browserChoiceRequests = {
  get: pageRequest<[], BrowserChoiceResult>('ravk-desktop:browser-choice-get', 'harness-page'),
  put: pageRequest<[choice: { readonly browser: string }], BrowserChoiceResult>(
    'ravk-desktop:browser-choice-put',
    'harness-page',
    1,
  ),
} as const;

/** Pushed after a change, so that the page requests the settings again. */
export const siteRulesChanged = pagePush('ravk-desktop:site-rules-changed');
export const highRiskChanged = pagePush('ravk-desktop:high-risk-changed');
export const browserChoiceChanged = pagePush('ravk-desktop:browser-choice-changed');
