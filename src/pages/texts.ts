import type { Bilingual } from '../common/language.ts';

export const splashTexts = {
  starting: { zh: '正在启动…', en: 'Starting…' },
  backingUp: {
    zh: '正在备份你的会话和设置，可能需要几分钟，完成后会自动启动。',
    en: 'Backing up your sessions and settings. This can take a few minutes. The app then starts automatically.',
  },
  leaving: { zh: '正在退出登录…', en: 'Signing out…' },
  stillStarting: { zh: '启动比平时慢一些，请稍候…', en: 'This is taking longer than usual…' },
  failed: {
    zh: '应用没能启动。请退出后重新打开。',
    en: "The app couldn't start. Quit and open it again.",
  },
  copyDetails: { zh: '复制详情', en: 'Copy details' },
  copied: { zh: '已复制', en: 'Copied' },
  copyFailed: {
    zh: '复制失败，请在「详情」中选中文字后复制',
    en: "Couldn't copy. Select the text under Details and copy it",
  },
} as const satisfies Readonly<Record<string, Bilingual>>;
