import type { Bilingual } from '../common/language.ts';
import type { SiteTier } from '../page-automation/settings/site-rule.ts';
import type { AppConnectionStatus } from './connection-status.ts';

export const SETTINGS_TEXTS = {
  heading: { zh: 'Orvane AI 的权限', en: 'What Orvane AI may do' },
  sites: { zh: '网站', en: 'Websites' },
  aboutSites: {
    zh: '没有列在这里的网站，Orvane AI 可以阅读，要操作时会先问你。',
    en: 'On a website that is not listed here, Orvane AI may read, and asks you before it acts.',
  },
  site: { zh: '网站，如 example.com 或 *.example.com', en: 'example.com, or *.example.com' },
  tier: { zh: '权限', en: 'Permission' },
  add: { zh: '添加', en: 'Add' },
  remove: { zh: '移除 {name}', en: 'Remove {name}' },
  noSite: {
    zh: '这不是一个网站。请只写它的名称，如 example.com。',
    en: 'That is not a website. Write only its name, such as example.com.',
  },
  keywords: { zh: '高危词', en: 'High-risk words' },
  aboutKeywords: {
    zh: '按钮的名称里有这些词时，Orvane AI 会先问你。',
    en: 'Orvane AI asks you before it presses a button with one of these words in its name.',
  },
  keyword: { zh: '词，如 付款', en: 'A word, such as Pay' },
  noKeyword: {
    zh: '一个词最多 32 个字，总共最多 100 个词。',
    en: 'A word has at most 32 characters, and there can be 100 words.',
  },
  notSaved: {
    zh: '没有保存成功，请再试一次。',
    en: 'This could not be saved. Please try again.',
  },
} satisfies Readonly<Record<string, Bilingual>>;

export const TIER_TEXTS: Readonly<Record<SiteTier, Bilingual>> = {
  block: { zh: '禁止', en: 'Blocked' },
  read: { zh: '只读', en: 'Read only' },
  operate: { zh: '可操作', en: 'May act' },
};

export const CONNECTION_STATUS_TEXTS: Readonly<Record<AppConnectionStatus, Bilingual>> = {
  connected: { zh: '已连接到 Orvane AI 应用。', en: 'Connected to the Orvane AI app.' },
  absent: {
    zh: '还没有连接。请打开 Orvane AI 应用，在“设置 → 浏览器操作”里完成安装；半分钟内会自动连上。',
    en: 'Not connected. Open the Orvane AI app and finish the setup under Settings → Browser use; it connects by itself within half a minute.',
  },
  busy: {
    zh: 'Orvane AI 正在使用另一个 Chrome 用户配置。可以在应用的“设置 → 浏览器操作”里切换到这一个。',
    en: 'Orvane AI uses another Chrome profile. You can switch to this one in the app, under Settings → Browser use.',
  },
  outdated: {
    zh: '扩展和应用的版本不一致。请在 chrome://extensions 里重新加载 Orvane AI 扩展。',
    en: 'The extension does not fit the app’s version. Reload it at chrome://extensions.',
  },
};
