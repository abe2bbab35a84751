import type { Bilingual } from '../common/language.ts';

export const splashTexts = {
  starting: { zh: '正在启动…', en: 'Starting…' },
  backingUp: {
    zh: '正在备份你的会话和设置，完成后会自动启动。内容较多时需要几分钟。',
    en: 'Backing up your sessions and settings. This can take some minutes; the app then starts by itself.',
  },
  leaving: { zh: '正在退出登录…', en: 'Signing out…' },
  stillStarting: { zh: '启动比平时慢一些，请稍候…', en: 'This is taking longer than usual…' },
  failed: {
    zh: '没能启动。请退出后重新打开。',
    en: 'Starting did not work. Quit the app and open it again.',
  },
  copyDetails: { zh: '复制详情', en: 'Copy details' },
  copied: { zh: '已复制', en: 'Copied' },
  copyFailed: {
    zh: '没能复制，请选中详情中的文字',
    en: 'Not copied. Select the text under Details',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;
