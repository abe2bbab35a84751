import { type Bilingual, fillIn, type Language } from '../../common/language.ts';
import type { StandardCommand } from '../../platform/index.ts';

/**
 * Chinese labels of the standard commands. In English, the system's own labels are used. {app} is
 * the product name.
 */
const ZH_MENU_COPY: Readonly<Record<StandardCommand, string>> = {
  undo: '撤销',
  redo: '重做',
  cut: '剪切',
  copy: '拷贝',
  paste: '粘贴',
  selectAll: '全选',
  reload: '重新载入',
  toggleDevTools: '开发者工具',
  resetZoom: '实际大小',
  zoomIn: '放大',
  zoomOut: '缩小',
  togglefullscreen: '进入全屏幕',
  minimize: '最小化',
  close: '关闭窗口',
  hide: '隐藏 {app}',
  hideOthers: '隐藏其他',
  unhide: '全部显示',
  quit: '退出 {app}',
};

/** Returns the label of a standard command, or undefined for the system's own label. */
export function menuLabel(
  key: StandardCommand,
  locale: Language,
  appName: string,
): string | undefined {
  return locale === 'zh' ? fillIn(ZH_MENU_COPY[key], { app: appName }) : undefined;
}

export const menuTitles = {
  agent: { zh: '智能体', en: 'Agent' },
  edit: { zh: '编辑', en: 'Edit' },
  view: { zh: '显示', en: 'View' },
  window: { zh: '窗口', en: 'Window' },
  help: { zh: '帮助', en: 'Help' },
} as const satisfies Readonly<Record<string, Bilingual>>;

export const showApp: Bilingual = { zh: '显示 {product}', en: 'Show {product}' };

export const logNotRevealed: Bilingual = {
  zh: '无法在文件管理器中显示日志。日志文件在这里：',
  en: 'No file manager could show the log. You can find it here:',
};

export const contextMenuTexts = {
  openLink: { zh: '在浏览器中打开链接', en: 'Open Link in Browser' },
  copyLink: { zh: '复制链接地址', en: 'Copy Link Address' },
  copyImage: { zh: '复制图片', en: 'Copy Image' },
  undo: { zh: '撤销', en: 'Undo' },
  redo: { zh: '重做', en: 'Redo' },
  cut: { zh: '剪切', en: 'Cut' },
  copy: { zh: '复制', en: 'Copy' },
  paste: { zh: '粘贴', en: 'Paste' },
  selectAll: { zh: '全选', en: 'Select All' },
} as const satisfies Readonly<Record<string, Bilingual>>;
