/** Categories of the skill market. */
export const SKILL_CATEGORIES = ['工艺', '质量', '生产', '财务', '订单', '通用'] as const;
export type SkillCategory = (typeof SKILL_CATEGORIES)[number];
export const DEFAULT_SKILL_CATEGORY: SkillCategory = '通用';
