import { type Language, textsIn } from '../common/language.ts';
import type { MessageOptions } from '../platform/index.ts';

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

/** The second button is the way to the full installer. */
export function recoveryMessage(locale: Language): MessageOptions {
  const { title, message, detail, back, download } = textsIn(recovery, locale);
  return { title, message, detail, buttons: [back, download], defaultIndex: 0, cancelIndex: 0 };
}
