import { isOneOf, isRecord, isText } from '../../common/records.ts';

/** For which acts of the agent's browser a person is asked first. */
export interface HighRiskSettings {
  /** Without it nobody is asked for anything. */
  readonly confirm: boolean;
  /** Also on a site whose rule lets the agent act. */
  readonly confirmFormSubmitOnOperate: boolean;
  /** What a control is called that needs a person's word. */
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

/** Hold also when the stored ones cannot be read: a fault never switches the questions off. */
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

/** One or more of the settings, and nothing else. */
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

/** Nothing when any of them is no keyword. */
export function parseHighRiskKeywords(value: unknown): readonly string[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_HIGH_RISK_KEYWORDS) return undefined;
  const byFold = new Map<string, string>();
  for (const entry of value) {
    const keyword = normalizeHighRiskKeyword(entry);
    if (keyword === undefined) return undefined;
    const folded = keyword.toLowerCase();
    if (!byFold.has(folded)) byFold.set(folded, keyword);
  }
  return [...byFold.values()];
}

/** Returns the keywords of both lists without duplicates. Those of the first list go first if there are too many. */
export function mergeHighRiskKeywords(
  first: readonly unknown[],
  second: readonly unknown[],
): readonly string[] {
  const keywords = [...first, ...second].map(normalizeHighRiskKeyword);
  const byFold = new Map<string, string>();
  for (const keyword of keywords) {
    const folded = keyword?.toLowerCase() ?? '';
    if (keyword !== undefined && !byFold.has(folded)) byFold.set(folded, keyword);
  }
  return [...byFold.values()].slice(0, MAX_HIGH_RISK_KEYWORDS);
}

function normalizeHighRiskKeyword(value: unknown): string | undefined {
  if (!isText(value)) return undefined;
  const keyword = value.normalize('NFKC').replace(/\s+/g, ' ').trim();
  const length = [...keyword].length;
  return length > 0 && length <= MAX_HIGH_RISK_KEYWORD_LENGTH ? keyword : undefined;
}
