import { type Bilingual, fillIn, type Language } from '../common/language.ts';
import { backupTexts } from '../harness/texts.ts';
import type { DesktopMenuCommand } from './page-api.ts';
import type { StartupFailureKind } from './startup-failure/view.ts';

export const pickDirectoryTitle: Bilingual = {
  zh: '选择工作区目录',
  en: 'Select Workspace Directory',
};

export const saveDownloadTitle: Bilingual = { zh: '保存文件', en: 'Save File' };

export const downloadFailed: Bilingual = {
  zh: '文件未能保存。请检查网络、磁盘空间和文件夹权限，然后重新下载。',
  en: 'The file could not be saved. Check your connection, the free disk space, and the folder’s permissions, then download it again.',
};

export const okButton: Bilingual = { zh: '好', en: 'OK' };

export const browserCrashedAgain: Bilingual = {
  zh: '用来显示窗口的浏览器在一分钟内两次意外退出，应用需要关闭。请重新打开应用；如果反复出现，请更新或重新安装浏览器。',
  en: 'The app has to close because the browser behind its window crashed twice within a minute. Open the app again; if this keeps happening, update or reinstall the browser.',
};

/**
 * Labels of the menu commands. The zoom commands have none, because they appear as "−", "100%" and
 * "+".
 */
export const menuCommandTexts = {
  'restart-harness': { zh: '重启智能体', en: 'Restart Agent' },
  'show-harness-log': { zh: '查看智能体日志', en: 'Show Agent Log' },
  'check-for-updates': { zh: '检查更新…', en: 'Check for Updates…' },
  'toggle-settings': { zh: '设置…', en: 'Settings…' },
  'export-session': { zh: '导出 Session 日志…', en: 'Export Session Log…' },
  'sign-out': { zh: '退出登录…', en: 'Sign Out…' },
  undo: { zh: '撤销', en: 'Undo' },
  redo: { zh: '重做', en: 'Redo' },
  cut: { zh: '剪切', en: 'Cut' },
  copy: { zh: '复制', en: 'Copy' },
  paste: { zh: '粘贴', en: 'Paste' },
  'select-all': { zh: '全选', en: 'Select All' },
  reload: { zh: '重新加载', en: 'Reload' },
  'toggle-devtools': { zh: '开发者工具', en: 'Developer Tools' },
  'toggle-fullscreen': { zh: '切换全屏', en: 'Toggle Full Screen' },
  'export-diagnostics': { zh: '导出诊断信息…', en: 'Export Diagnostics…' },
  about: { zh: '关于 {product}', en: 'About {product}' },
  quit: { zh: '退出', en: 'Exit' },
} as const satisfies Readonly<
  Record<Exclude<DesktopMenuCommand, 'zoom-reset' | 'zoom-in' | 'zoom-out'>, Bilingual>
>;

export const sessionExportNotReady: Bilingual = {
  zh: '会话列表尚未就绪，请稍后重试。',
  en: 'The session list is not ready. Please try again shortly.',
};

export const aboutTexts = {
  title: menuCommandTexts.about,
  desktop: { zh: '{product} 版本：{version}', en: '{product} version: {version}' },
  harness: { zh: '内置 Harness 版本：{version}', en: 'Bundled Harness version: {version}' },
  hint: { zh: 'Harness 随 {product} 更新。', en: 'Harness is updated with {product}.' },
  unknown: { zh: '未知', en: 'Unknown' },
  check: { zh: '检查更新', en: 'Check for updates' },
  checkInBox: { zh: '检查更新', en: 'Check for Updates' },
  close: { zh: '关闭', en: 'Close' },
} as const satisfies Readonly<Record<string, Bilingual>>;

/**
 * Returns the texts of the "About" dialog, which appears in the page or as a system message box.
 */
export function aboutText(
  productName: string,
  desktopVersion: string,
  harnessVersion: string,
  locale: Language,
) {
  const textOf = (key: keyof typeof aboutTexts, version = '') =>
    fillIn(aboutTexts[key][locale], { product: productName, version });
  return {
    title: textOf('title'),
    desktopLine: textOf('desktop', desktopVersion),
    harnessLine: textOf('harness', harnessVersion),
    hint: textOf('hint'),
  };
}

/**
 * Explanations for the startup failure page: what happened, and what the user can do. {product} is
 * the product name.
 */
export const failureSummaries: Readonly<Record<StartupFailureKind, Bilingual>> = {
  'backup-refused': backupTexts.refused,
  'startup-timeout': {
    zh: '{product} 启动时间过长，已停止等待。电脑可能正忙，请稍等片刻后点「重试」。',
    en: '{product} took too long to start, so it stopped waiting. Your computer may be busy; wait a moment, then retry.',
  },
  'harness-exit': {
    zh: '{product} 的后台服务意外退出了。点「重试」通常可以恢复；如果反复出现，请联系管理员。',
    en: "{product}'s background service stopped unexpectedly. Retrying usually fixes this; if it keeps happening, contact your administrator.",
  },
  'renderer-crash': {
    zh: '{product} 的窗口反复出错，已停止自动刷新。点「重试」会重新加载窗口。',
    en: "{product}'s window kept failing, so it stopped reloading it. Retry to reload the window.",
  },
  'frontend-boot': {
    zh: '{product} 的界面没能加载完成。点「重试」会重新启动。',
    en: "{product}'s interface did not finish loading. Retry to start it again.",
  },
  'profile-config': {
    zh: '{product} 的工作配置已损坏，无法自行修复。请联系管理员，并把下方「详情」中的内容发给他。',
    en: "{product}'s work configuration is damaged and cannot be repaired here. Contact your administrator and send them what is under Details.",
  },
  unknown: {
    zh: '{product} 没能启动。点「重试」再试一次；如果仍然失败，请联系管理员。',
    en: "{product} couldn't start. Retry; if it still fails, contact your administrator.",
  },
};

/** Other texts of the startup failure page. */
export const failureTexts = {
  title: { zh: '{product} 没能启动', en: "{product} couldn't start" },
  fullDisk: backupTexts['no-space'],
  retried: { zh: '重试后仍然没有成功。', en: 'Retrying did not fix it.' },
  details: { zh: '详情', en: 'Details' },
  retry: { zh: '重试', en: 'Retry' },
  retrying: { zh: '正在重试…', en: 'Retrying…' },
  exportDiagnostics: { zh: '导出诊断信息', en: 'Export diagnostics' },
  exporting: { zh: '正在导出…', en: 'Exporting…' },
  quit: { zh: '退出', en: 'Quit' },
  quitting: { zh: '正在退出…', en: 'Quitting…' },
  actionFailed: {
    zh: '操作没有开始，请再试一次；如果仍然不行，请点「退出」后重新打开。',
    en: 'The action did not start. Try again; if it still does not work, quit and reopen the app.',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;

/** Texts of the import page. {n} is a count, {s} the ending of the English plural. */
export const webImportTexts = {
  badge: { zh: '导入', en: 'Import' },
  heading: { zh: '发现网页版数据', en: 'Web data found' },
  summary: {
    zh: '本机已有网页版的会话与设置数据。导入后桌面与网页版各自独立，网页版数据不会被改写。',
    en: 'This computer already has sessions and settings from the web version. Import copies them once; the web home is left unchanged and the two copies stay independent.',
  },
  safetyNote: {
    zh: '只复制会话、设置、密钥和工作区清单。网页版可以继续使用。',
    en: 'Only sessions, settings, credentials, and workspace records are copied. The web copy remains usable.',
  },
  primaryLabel: { zh: '导入并继续', en: 'Import and continue' },
  primaryBusyLabel: { zh: '正在导入…', en: 'Importing…' },
  secondaryLabel: { zh: '从空白开始', en: 'Start empty' },
} as const satisfies Readonly<Record<string, Bilingual>>;

/**
 * Message about data that an import could not read. {n} is a count, {s} the ending of the English
 * plural.
 */
export const webImportSkipped = {
  message: {
    zh: '有 {n} 项无法读取，未能导入',
    en: '{n} item{s} could not be read or imported',
  },
  detail: {
    zh: '其余数据均已导入。以下内容仍在网页版的数据目录中：',
    en: 'Everything else was imported. These items are still in the web version’s data folder:',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;

export const webImportFindings = {
  sessions: { zh: '{n} 个会话', en: '{n} session{s}' },
  workspaces: { zh: '{n} 个工作区', en: '{n} workspace{s}' },
  presets: { zh: '{n} 个自定义 Preset', en: '{n} custom preset{s}' },
  credentials: { zh: '已保存模型密钥', en: 'Model credentials found' },
  noCredentials: { zh: '未检测到模型密钥', en: 'No model credentials found' },
  plugins: { zh: '将重装 {n} 个社区插件', en: '{n} community plugin{s} will be reinstalled' },
} as const satisfies Readonly<Record<string, Bilingual>>;
