import type { Bilingual } from '../common/language.ts';

/** Titles of the file dialogs. */
export const dialogTitles = {
  'my-files': {
    upload: { zh: '上传到我的资料', en: 'Upload to My Files' },
    replace: { zh: '选择修改后的文件', en: 'Select edited file' },
  },
  'team-space': {
    upload: { zh: '上传到团队空间', en: 'Upload to Team Space' },
    replace: { zh: '选择更新后的资料', en: 'Select updated material' },
  },
} as const satisfies Record<string, Readonly<Record<string, Bilingual>>>;

export const downloadTitle: Bilingual = { zh: '下载', en: 'Download' };
