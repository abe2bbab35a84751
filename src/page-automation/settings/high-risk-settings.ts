import { isOneOf, isRecord, isText } from '../../common/records.ts';

/** Decides for which actions in web pages the agent must ask the user first. */
export interface HighRiskSettings {
  /** If false, the agent never asks. */
  readonly confirm: boolean;
  /** If true, submitting a form also needs a confirmation on sites where the agent may act. */
  readonly confirmFormSubmitOnOperate: boolean;
  /** Words in the name of an element that make an action on it high-risk. */
  readonly keywords: readonly string[];
}

export type HighRiskSettingsPatch = Partial<HighRiskSettings>;

export const DEFAULT_HIGH_RISK_KEYWORDS = [
  '删除',
  '审批',
  '提交',
  '下单',
  '付款',
  '确认',
  '作废',
  '发布',
] as const;

/**
 * Also apply if the stored settings cannot be read, so that a fault never turns off the
 * confirmations.
 */
export const DEFAULT_HIGH_RISK_SETTINGS: HighRiskSettings = {
  confirm: true,
  confirmFormSubmitOnOperate: true,
  keywords: DEFAULT_HIGH_RISK_KEYWORDS,
};

const SWITCHES = ['confirm', 'confirmFormSubmitOnOperate'] as const;
const MAX_HIGH_RISK_KEYWORDS = 100;
const MAX_HIGH_RISK_KEYWORD_LENGTH = 32;

export function parseHighRiskSettings(value: unknown): HighRiskSettings | undefined {
  const { confirm, confirmFormSubmitOnOperate, keywords } = parseHighRiskSettingsPatch(value) ?? {};
  if (confirm === undefined || confirmFormSubmitOnOperate === undefined || !keywords) {
    return undefined;
  }
  return { confirm, confirmFormSubmitOnOperate, keywords };
}

/** Returns undefined unless the value has one or more valid settings and nothing else. */
export function parseHighRiskSettingsPatch(value: unknown): HighRiskSettingsPatch | undefined {
  if (!isRecord(value)) return undefined;
  const patch: { -readonly [Field in keyof HighRiskSettings]?: HighRiskSettings[Field] } = {};
  for (const [field, setting] of Object.entries(value)) {
    if (field === 'keywords') {
      const keywords = parseHighRiskKeywords(setting);
      if (!keywords) return undefined;
      patch.keywords = keywords;
    } else if (isOneOf(SWITCHES, field) && typeof setting === 'boolean') patch[field] = setting;
    else return undefined;
  }
  return Object.keys(patch).length > 0 ? patch : undefined;
}

/** Returns the keywords without duplicates, or undefined if any of them is invalid. */
export function parseHighRiskKeywords(value: unknown): readonly string[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_HIGH_RISK_KEYWORDS) return undefined;
  const byLowerCase = new Map<string, string>();
  for (const entry of value) {
    const keyword = normalizeHighRiskKeyword(entry);
    if (keyword === undefined) return undefined;
    const lowerCase = keyword.toLowerCase();
    if (!byLowerCase.has(lowerCase)) byLowerCase.set(lowerCase, keyword);
  }
  return [...byLowerCase.values()];
}

/**
 * Returns the keywords of both lists without duplicates. Those of the first list go first if there
 * are too many.
 */
export function mergeHighRiskKeywords(
  first: readonly unknown[],
  second: readonly unknown[],
): readonly string[] {
  const keywords = [...first, ...second].map(normalizeHighRiskKeyword);
  const byLowerCase = new Map<string, string>();
  for (const keyword of keywords) {
    const lowerCase = keyword?.toLowerCase() ?? '';
    if (keyword !== undefined && !byLowerCase.has(lowerCase)) byLowerCase.set(lowerCase, keyword);
  }
  return [...byLowerCase.values()].slice(0, MAX_HIGH_RISK_KEYWORDS);
}

function normalizeHighRiskKeyword(value: unknown): string | undefined {
  if (!isText(value)) return undefined;
  const keyword = value.normalize('NFKC').replace(/\s+/g, ' ').trim();
  const length = [...keyword].length;
  return length > 0 && length <= MAX_HIGH_RISK_KEYWORD_LENGTH ? keyword : undefined;
}
