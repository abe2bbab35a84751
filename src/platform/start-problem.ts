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
  zh: 'Orvane AI 需要 Chromium、Google Chrome 或 Microsoft Edge，但在这台电脑上没有找到。请安装其中一个，然后重新打开 Orvane AI。在 Ubuntu 上请安装 Google Chrome，因为 Snap 版的 Chromium 无法使用。',
  en: 'Orvane AI needs Chromium, Google Chrome, or Microsoft Edge, but none was found on this computer. Install one, then open Orvane AI again. On Ubuntu, install Google Chrome, because Chromium from the snap store does not work.',
};

export const browserFailed: Bilingual = {
  zh: '用来显示窗口的浏览器无法启动。请重新打开 Orvane AI；如果仍然失败，请更新或重新安装浏览器。',
  en: 'The browser behind the Orvane AI window couldn’t start. Open Orvane AI again; if it still fails, update or reinstall the browser.',
};

export const browserForbidden: Bilingual = {
  zh: '贵公司的浏览器策略不允许 Orvane AI 使用此浏览器。请联系管理员。',
  en: 'A browser policy of your company keeps Orvane AI from using this browser. Ask your administrator.',
};

export const browserUnsuitable: Bilingual = {
  zh: '此浏览器缺少 Orvane AI 需要的功能，或者贵公司的策略关闭了该功能。请安装最新版本的 Orvane AI 并更新浏览器，或安装 Google Chrome；如果这是公司的电脑，请联系管理员。',
  en: 'This browser lacks a feature that Orvane AI needs, or a policy of your company has turned it off. Install the latest version of Orvane AI and update the browser, or install Google Chrome. On a company’s computer, ask your administrator.',
};

/** Earlier versions lack features that the window needs. */
export const OLDEST_BROWSER_VERSION = 150;

export const browserOutdated: Bilingual = {
  zh: `浏览器版本太旧。Orvane AI 需要 ${OLDEST_BROWSER_VERSION} 或更高版本。请更新浏览器，然后重新打开 Orvane AI。`,
  en: `The browser is too old. Orvane AI needs version ${OLDEST_BROWSER_VERSION} or later. Update the browser, then open Orvane AI again.`,
};

export function dataFolderUnusable(path: string): Bilingual {
  return {
    zh: `无法使用数据文件夹。请检查文件夹权限和磁盘剩余空间，然后重新打开 Orvane AI：${path}`,
    en: `Orvane AI can’t use its data folder. Check the folder’s permissions and the free disk space, then open Orvane AI again: ${path}`,
  };
}
