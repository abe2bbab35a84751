import type { Bilingual } from '../../common/language.ts';

export const skillZipPickerTitle: Bilingual = {
  zh: '选择技能压缩包',
  en: 'Choose a skill’s ZIP archive',
};
