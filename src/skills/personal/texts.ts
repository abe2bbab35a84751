import type { Bilingual } from '../../common/language.ts';

export const skillZipPickerTitle: Bilingual = {
  zh: '选择技能 ZIP 文件',
  en: 'Choose a skill ZIP file',
};
