import { type Bilingual, type Language, textsIn } from '../common/language.ts';
import type { MessageOptions } from '../platform/platform.ts';

const recovery = {
  title: { zh: '更新尚未完成', en: 'Update has not finished' },
  message: {
    zh: '安装更新暂时无法继续，当前应用和数据已保留。',
    en: 'The update cannot continue yet. Your app and data are preserved.',
  },
  detail: {
    zh: '另一个安装程序可能仍在运行。请等待安装结束后，在设置中重新检查更新。如果一直没有进展，请重启电脑，然后下载完整安装包覆盖安装。无需卸载应用或删除数据。',
    en: 'Another installer may still be running. Wait for it to finish, then check for updates in Settings. If it remains stuck, restart Windows and install the full installer. You do not need to uninstall the app or delete data.',
  },
  back: { zh: '返回应用', en: 'Return to app' },
  download: { zh: '下载完整安装包', en: 'Download full installer' },
} as const;

/** Returns the message about a stuck update. The second button opens the full installer. */
export function recoveryMessage(locale: Language): MessageOptions {
  const { title, message, detail, back, download } = textsIn(recovery, locale);
  return { title, message, detail, buttons: [back, download], defaultIndex: 0, cancelIndex: 0 };
}

/** Texts of the update card. Pages refer to them by key, because they can draw their own card. */
export const updateCardTexts = {
  label: { zh: '更新', en: 'Update' },
  ready_title: { zh: '新版本 {version}', en: 'New version {version}' },
  restart: { zh: '重启更新', en: 'Restart to update' },
  failed_title: { zh: '更新未完成', en: 'Update not finished' },
  retry: { zh: '重试', en: 'Retry' },
  installing_title: { zh: '正在安装更新', en: 'Installing update' },
  close: { zh: '关闭', en: 'Close' },
  code_update_file_locked: {
    zh: '更新文件被占用。请等待安装程序结束后重新检查更新；若一直无进展，请重启电脑后使用完整安装包。',
    en: 'An update file is in use. Wait for the installer to finish, then check again. If stuck, restart Windows and use the full installer.',
  },
  code_install_busy: {
    zh: '另一个安装程序仍在运行，应用尚未退出。请等待完成后重新检查更新；若一直无进展，请重启电脑。',
    en: 'Another installer is running. The app has stayed open. Wait for it to finish, then check again; restart Windows if it remains stuck.',
  },
  code_install_failed: {
    zh: '更新未安装完成，仍在使用当前版本。请在设置中重新检查更新，或从官网下载完整安装包。',
    en: 'The update was not installed; this version is still running. Check again in Settings or download the full installer from the website.',
  },
  code_install_timeout: {
    zh: '更新没有完成，仍在使用当前版本，可在设置中重新检查更新。',
    en: 'The update did not finish and this version is still running; check for updates in Settings to try again.',
  },
  code_install_not_writable: {
    zh: '替换应用需要管理员权限，请先把旧版移到废纸篓，再从官网下载安装。',
    en: 'Replacing the app needs administrator permission; move this version to the Trash, then download and install the new version from the website.',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;

/** Texts of the update dialog. Pages refer to them by key. */
export const updateDialogTexts = {
  title: { zh: '检查更新', en: 'Check for updates' },
  checking: { zh: '正在检查…', en: 'Checking for updates…' },
  up_to_date: { zh: 'v{version} 已是最新版本', en: 'v{version} is the latest version' },
  downloading: {
    zh: '发现新版本 v{version}，正在下载 {percent}%',
    en: 'Found v{version}, downloading {percent}%',
  },
  downloading_unknown: {
    zh: '发现新版本，正在下载 {percent}%',
    en: 'Found a new version, downloading {percent}%',
  },
  slow: { zh: '下载较慢，仍在进行…', en: 'Downloading slowly, still in progress…' },
  ready: { zh: '新版本 v{version} 已就绪，可立即更新', en: 'v{version} is ready to install' },
  ready_unknown: { zh: '新版本已就绪，可立即更新', en: 'A new version is ready to install' },
  error_check: {
    zh: '无法检查更新，请稍后重试',
    en: 'Couldn’t check for updates. Try again later.',
  },
  error_download: {
    zh: '新版本下载失败，请稍后重试',
    en: 'Couldn’t download the new version. Try again later.',
  },
  error_file_locked: {
    zh: '更新文件被占用，请等安装程序结束后重试',
    en: 'An update file is in use. Wait for the installer to finish, then try again.',
  },
  error_install_busy: {
    zh: '另一个安装程序正在运行，请等它结束后重试',
    en: 'Another installer is running. Wait for it to finish, then try again.',
  },
  error_install: {
    zh: '更新没有完成，仍在使用当前版本',
    en: 'The update didn’t finish; this version is still running.',
  },
  error_not_writable: {
    zh: '没有替换应用的权限，请从下载页重新安装',
    en: 'No permission to replace the app. Install it again from the download page.',
  },
  error_generic: { zh: '检查或下载更新失败', en: 'Couldn’t check for or download the update.' },
  ok: { zh: '我知道了', en: 'Got it' },
  background: { zh: '后台下载', en: 'Download in background' },
  install: { zh: '重启更新', en: 'Restart to update' },
  installing: { zh: '正在重启…', en: 'Restarting…' },
  retry: { zh: '重试', en: 'Try again' },
  download_page: { zh: '前往下载页', en: 'Go to download page' },
} as const satisfies Readonly<Record<string, Bilingual>>;
