import type { Bilingual } from '../common/language.ts';

/**
 * Explains to the user why the app cannot start. In both languages, because the user's language is
 * not known so early, and without a stack trace.
 */
export class StartProblem extends Error {
  override readonly name = 'StartProblem';

  constructor({ zh, en }: Bilingual, reason = '') {
    super(`${zh}\n\n${en}\n\n${reason}`.trimEnd());
    delete this.stack;
  }
}

export const browserMissing: Bilingual = {
  zh: 'Orvane AI 需要 Chromium、Google Chrome 或 Microsoft Edge，但这台电脑上一个也没有找到。请安装其中一个，然后重新启动。',
  en: 'Orvane AI needs Chromium, Google Chrome or Microsoft Edge, and found none on this computer. Install one of them, then start again.',
};

export const browserFailed: Bilingual = {
  zh: '用来显示窗口的浏览器没有启动。',
  en: 'The browser that shows the window did not start.',
};

export function dataFolderUnusable(path: string): Bilingual {
  return {
    zh: `数据文件夹无法使用，请检查它的权限和磁盘剩余空间：${path}`,
    en: `The data folder cannot be used. Check its permissions, and the free space on its disk: ${path}`,
  };
}
