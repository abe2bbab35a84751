import type { Bilingual } from '../../common/language.ts';
import type { MaterialKind } from '../assistants/records.ts';

export const materialPickerTitles: Readonly<Record<MaterialKind, Bilingual>> = {
  file: { zh: '选择资料文件', en: 'Choose material files' },
  folder: { zh: '选择资料文件夹', en: 'Choose material folders' },
};
