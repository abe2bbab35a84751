import type { HighRiskSettings } from './high-risk-settings.ts';
import type { SiteTier } from './site-rule.ts';

/** The element that the agent wants to use, as described to the user. */
export interface ConfirmationTarget {
  readonly role: string;
  readonly name: string;
  readonly ref?: string | undefined;
}

/** Facts about an action that decide whether it is high-risk. */
export interface HighRiskFacts {
  readonly action: string;
  /** Texts that name the element. */
  readonly names: readonly string[];
  readonly submitsForm: boolean;
  /** True if the agent itself has marked the action as high-risk. */
  readonly declared: boolean;
  /** Tier of the website rule, if the site has one. */
  readonly tier?: SiteTier | undefined;
}

export type HighRiskReason =
  | { readonly kind: 'form-submit' }
  | { readonly kind: 'keyword'; readonly keyword: string }
  | { readonly kind: 'declared' };

/** Returns the reasons for asking the user first. Empty if no confirmation is needed. */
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

/** Returns the first of the keywords that is part of a name. */
function keywordIn(names: readonly string[], keywords: readonly string[]): string | undefined {
  const normalizedNames = names.map(fold);
  return keywords.find((keyword) => {
    const word = fold(keyword);
    // Every name contains the empty text.
    return word !== '' && normalizedNames.some((name) => name.includes(word));
  });
}

/**
 * Removes spaces and invisible characters, with which some pages separate characters, as in "删 除".
 */
function fold(text: string): string {
  const invisible = /[\s\u2800\p{Default_Ignorable_Code_Point}]+/gu;
  return text.normalize('NFKC').toLowerCase().replace(invisible, '');
}

/** Returns a description for the log, without any names or keywords. */
export function describeHighRiskDecision(
  settings: HighRiskSettings,
  { action, submitsForm, tier }: HighRiskFacts,
  reasons: readonly HighRiskReason[],
): string {
  const result = reasons.length > 0 ? 'confirm' : 'allow';
  return `action=${action} result=${result} reasons=${reasonText()} tier=${tier ?? 'unlisted'}`;

  function reasonText(): string {
    if (reasons.length > 0) return reasons.map(({ kind }) => kind).join(',');
    if (!settings.confirm) return 'confirm-off';
    return `${submitsForm ? 'form-submit-allowed-on-operate' : 'no-form-submit'},no-keyword`;
  }
}
