import type { Bilingual } from '../common/language.ts';
import type { SiteTier } from '../page-automation/settings/site-rule.ts';
import type { AppConnectionStatus } from './connection-status.ts';

export const SETTINGS_TEXTS = {
  heading: { zh: 'Orvane AI 权限', en: 'Orvane AI permissions' },
  sites: { zh: '网站', en: 'Websites' },
  aboutSites: {
    zh: '对于未列出的网站，Orvane AI 可以阅读页面，操作前会先征求你的同意。',
    en: 'On websites not listed here, Orvane AI can read pages and asks you before it acts.',
  },
  site: {
    zh: '网站，如 example.com 或 *.example.com',
    en: 'Website, such as example.com or *.example.com',
  },
  tier: { zh: '权限', en: 'Permission' },
  add: { zh: '添加', en: 'Add' },
  remove: { zh: '移除 {name}', en: 'Remove {name}' },
  noSite: {
    zh: '请输入网站域名，例如 example.com，不要包含 https:// 或路径。',
    en: 'Enter a domain such as example.com, without https:// or a path.',
  },
  keywords: { zh: '高危词', en: 'High-risk words' },
  aboutKeywords: {
    zh: '点击名称中包含这些词的按钮前，Orvane AI 会先征求你的同意。',
    en: 'Orvane AI asks you before it clicks a button whose name contains one of these words.',
  },
  keyword: { zh: '高危词，例如「付款」', en: 'High-risk word, such as Pay' },
  noKeyword: {
    zh: '请输入不超过 32 个字符的词，最多可添加 100 个。',
    en: 'Enter a word of up to 32 characters. You can add up to 100 words.',
  },
  notSaved: {
    zh: '保存失败，请重试。',
    en: 'Couldn’t save the change. Try again.',
  },
} satisfies Readonly<Record<string, Bilingual>>;

export const TIER_TEXTS: Readonly<Record<SiteTier, Bilingual>> = {
  block: { zh: '禁止', en: 'Blocked' },
  read: { zh: '只读', en: 'Read only' },
  operate: { zh: '可操作', en: 'Can act' },
};

export const CONNECTION_STATUS_TEXTS: Readonly<Record<AppConnectionStatus, Bilingual>> = {
  connected: { zh: '已连接到 Orvane AI 应用。', en: 'Connected to the Orvane AI app.' },
  absent: {
    zh: '未连接。请打开 Orvane AI 应用，在「设置 → 浏览器操作」中完成安装，30 秒内会自动连接。',
    en: 'Not connected. Open the Orvane AI app and finish the setup in Settings → Browser use. It connects automatically within 30 seconds.',
  },
  busy: {
    zh: 'Orvane AI 正在使用另一个 Chrome 用户配置。如需切换到当前配置，请打开应用的「设置 → 浏览器操作」。',
    en: 'Orvane AI is using another Chrome profile. To switch to this one, go to Settings → Browser use in the app.',
  },
  outdated: {
    zh: '扩展与应用的版本不一致，请在 chrome://extensions 中重新加载扩展。',
    en: 'The extension and the app have different versions. Reload the extension at chrome://extensions.',
  },
};
