import type { HighRiskSettings } from './high-risk-settings.ts';
import type { SiteTier } from './site-rule.ts';

/** What a person is told of the control that the agent wants to use. */
export interface ConfirmationTarget {
  readonly role: string;
  readonly name: string;
  readonly ref?: string | undefined;
}

/** What is known of one act before it is done. */
export interface HighRiskFacts {
  readonly action: string;
  /** What the control is called. */
  readonly names: readonly string[];
  readonly submitsForm: boolean;
  /** The agent itself calls the act high-risk. */
  readonly declared: boolean;
  /** Of the rule that lets the agent act on the site, if there is one. */
  readonly tier?: SiteTier | undefined;
}

export type HighRiskReason =
  | { readonly kind: 'form-submit' }
  | { readonly kind: 'keyword'; readonly keyword: string }
  | { readonly kind: 'declared' };

/** Why a person must be asked first; empty when nobody needs to be. */
export function judgeHighRisk(
  settings: HighRiskSettings,
  facts: HighRiskFacts,
): readonly HighRiskReason[] {
  if (!settings.confirm) return [];
  const keyword = keywordIn(facts.names, settings.keywords);
  const asksForSubmit = facts.tier !== 'operate' || settings.confirmFormSubmitOnOperate;
  return [
    ...(facts.submitsForm && asksForSubmit ? [{ kind: 'form-submit' } as const] : []),
    ...(keyword === undefined ? [] : [{ kind: 'keyword', keyword } as const]),
    ...(facts.declared ? [{ kind: 'declared' } as const] : []),
  ];
}

/** The first in the order of the settings. */
function keywordIn(names: readonly string[], keywords: readonly string[]): string | undefined {
  const folded = names.map(fold);
  return keywords.find((keyword) => folded.some((name) => name.includes(fold(keyword))));
}

/** Some pages part the characters of a button, as in "删 除", or hide by others that nobody sees. */
function fold(text: string): string {
  const unseen = /[\s\u2800\p{Default_Ignorable_Code_Point}]+/gu;
  return text.normalize('NFKC').toLowerCase().replace(unseen, '');
}

/** For the log: neither names nor keywords. */
export function describeHighRiskDecision(
  settings: HighRiskSettings,
  { action, submitsForm, tier }: HighRiskFacts,
  reasons: readonly HighRiskReason[],
): string {
  const result = reasons.length > 0 ? 'confirm' : 'allow';
  return `action=${action} result=${result} reasons=${why()} tier=${tier ?? 'unlisted'}`;

  function why(): string {
    if (reasons.length > 0) return reasons.map(({ kind }) => kind).join(',');
    if (!settings.confirm) return 'confirm-off';
    return `${submitsForm ? 'form-submit-allowed-on-operate' : 'no-form-submit'},no-keyword`;
  }
}
