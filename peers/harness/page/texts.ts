import type { Bilingual, Language } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';

const TEXTS = {
  noAnswer: {
    zh: '智能体没有响应。请在应用菜单中选择「重启智能体」。',
    en: 'The agent is not responding. Choose “Restart Agent” in the app menu.',
  },

  newConversation: { zh: '新对话', en: 'New conversation' },
  conversations: { zh: '对话', en: 'Conversations' },
  settings: { zh: '设置', en: 'Settings' },
  signOut: { zh: '退出登录', en: 'Sign out' },
  showSidebar: { zh: '显示边栏', en: 'Show sidebar' },
  hideSidebar: { zh: '隐藏边栏', en: 'Hide sidebar' },

  greeting: { zh: '今天想做些什么？', en: 'What would you like to work on?' },
  you: { zh: '你', en: 'You' },
  agent: { zh: '智能体', en: 'Agent' },
  ask: { zh: '问点什么，或交代一件事', en: 'Ask a question, or hand over a task' },
  model: { zh: '模型', en: 'Model' },
  send: { zh: '发送', en: 'Send' },
  stop: { zh: '停止', en: 'Stop' },
  cutShort: { zh: '回答中断了。', en: 'The reply was cut off.' },
  interrupted: {
    zh: '应用关闭时，这个回答还没有完成。',
    en: 'The app closed before this reply was complete.',
  },
  askAgain: { zh: '再问一次', en: 'Ask again' },
  noModels: {
    zh: '目前没有可用的模型，智能体无法回答。请重试；如果一直如此，请联系管理员。',
    en: 'No model is available right now, so the agent cannot reply. Try again; if this keeps happening, contact your administrator.',
  },
  tryAgain: { zh: '重试', en: 'Try again' },
  exportSession: { zh: '导出对话', en: 'Export conversation' },
  copy: { zh: '复制', en: 'Copy' },
  close: { zh: '关闭', en: 'Close' },

  writeToTeam: { zh: '给团队发消息', en: 'Message your team' },
  attach: { zh: '添加附件', en: 'Attach files' },

  showBrowser: { zh: '打开浏览器', en: 'Open the browser' },
  hideBrowser: { zh: '收起浏览器', en: 'Hide the browser' },
  newTab: { zh: '新标签页', en: 'New tab' },
  closeTab: { zh: '关闭标签页', en: 'Close tab' },
  back: { zh: '后退', en: 'Back' },
  forward: { zh: '前进', en: 'Forward' },
  reload: { zh: '重新加载', en: 'Reload' },
  stopLoading: { zh: '停止加载', en: 'Stop loading' },
  address: { zh: '输入网址', en: 'Enter a web address' },
  notOpened: {
    zh: '无法打开这个网址。请检查它是否正确；有些网址不允许在这里打开。',
    en: 'This address cannot be opened. Check it for mistakes; some addresses are not allowed here.',
  },
  usedByAgent: { zh: '这个页面由智能体操作。', en: 'The agent controls this page.' },
  usedByYou: {
    zh: '你正在使用这个页面。点「交还」后，智能体才能继续使用它。',
    en: 'You are using this page. Click Hand back to let the agent use it again.',
  },
  login: { zh: '请在这里登录，然后点「交还」。', en: 'Sign in here, then click Hand back.' },
  captcha: {
    zh: '请在这里完成验证，然后点「交还」。',
    en: 'Complete the verification here, then click Hand back.',
  },
  decision: {
    zh: '请在这里做出选择，然后点「交还」。',
    en: 'Make your choice here, then click Hand back.',
  },
  takeOver: { zh: '接管', en: 'Take over' },
  handBack: { zh: '交还', en: 'Hand back' },
  pageStopped: {
    zh: '这个页面崩溃了，请重新加载。',
    en: 'This page has crashed. Reload it to continue.',
  },

  language: { zh: '语言', en: 'Language' },
  appearance: { zh: '外观', en: 'Appearance' },
  light: { zh: '浅色', en: 'Light' },
  dark: { zh: '深色', en: 'Dark' },
  system: { zh: '跟随系统', en: 'System' },
  notSaved: {
    zh: '设置没有保存，请重试。',
    en: 'The setting could not be saved. Try again.',
  },
  websites: { zh: '内置浏览器的网站权限', en: 'Website permissions in the built-in browser' },
  websitesAbout: {
    zh: '对于未列出的网站，智能体可以阅读和操作，执行高危操作前会先问你。',
    en: 'On websites not listed here, the agent can read and act. It asks before high-risk actions.',
  },
  website: {
    zh: '网站，如 example.com 或 *.example.com',
    en: 'Website, such as example.com or *.example.com',
  },
  noWebsite: {
    zh: '请输入网站域名，例如 example.com，不要包含 https:// 或路径。',
    en: 'Enter a domain such as example.com, without https:// or a path.',
  },
  add: { zh: '添加', en: 'Add' },
  remove: { zh: '移除', en: 'Remove' },
  block: { zh: '禁止', en: 'Blocked' },
  read: { zh: '只读', en: 'Read only' },
  operate: { zh: '可操作', en: 'Can act' },
  version: { zh: '智能体版本', en: 'Agent version' },

  desktop: { zh: '桌面接口（供开发者使用）', en: 'Desktop interface, for developers' },
  desktopAbout: {
    zh: '桌面应用向本页提供的接口。选择一项即可调用；以 on 开头的会持续监听。',
    en: 'The functions that the desktop app offers to this page. Choose one to call it. Those that begin with “on” keep listening.',
  },
  missing: { zh: '本页没有：', en: 'Not on this page:' },
  arguments: { zh: '参数（JSON，以逗号分隔）', en: 'Arguments, as JSON with commas' },
  call: { zh: '调用', en: 'Call' },
  end: { zh: '结束', en: 'End' },
} as const satisfies Record<string, Bilingual>;

export type TextKey = keyof typeof TEXTS;

/** Returns the page's language, which the document's root element keeps. */
export function language(): Language {
  return document.documentElement.lang === 'en' ? 'en' : 'zh';
}

export function translated(key: TextKey): string {
  return TEXTS[key][language()];
}

/** Sets a text that follows the language. Sections pass their own texts. */
export function setTranslatedText(element: HTMLElement, text: TextKey | Bilingual): void {
  const both = typeof text === 'string' ? TEXTS[text] : text;
  Object.assign(element.dataset, both);
  element.textContent = both[language()];
}

/** Creates an element with a text that follows the language. */
export function createTextElement<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  text: TextKey | Bilingual,
  properties: Partial<HTMLElementTagNameMap[Name]> = {},
): HTMLElementTagNameMap[Name] {
  const element = createElement(name, properties);
  setTranslatedText(element, text);
  return element;
}

/** Sets a text that stays the same in every language. */
export function setLiteralText(element: HTMLElement, text: string): void {
  delete element.dataset.zh;
  element.textContent = text;
}

export function setLanguage(chosen: Language): void {
  document.documentElement.lang = chosen;
  translate(document);
}

/** Fills in the texts, labels and placeholders that the elements name in their attributes. */
export function translate(root: ParentNode): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-text]:not([data-zh])')) {
    if (isTextKey(element.dataset.text)) setTranslatedText(element, element.dataset.text);
  }
  for (const element of root.querySelectorAll<HTMLElement>('[data-zh]')) {
    element.textContent = element.dataset[language()] ?? '';
  }
  for (const element of root.querySelectorAll<HTMLElement>('[data-label]')) {
    element.title = textOf(element.dataset.label);
    element.ariaLabel = element.title;
  }
  for (const element of root.querySelectorAll<HTMLElement>('[data-speaker]')) {
    element.ariaLabel = textOf(element.dataset.speaker);
  }
  for (const element of root.querySelectorAll<HTMLElement>('[data-placeholder]')) {
    element.ariaLabel = textOf(element.dataset.placeholder);
    element.setAttribute('placeholder', element.ariaLabel);
  }
}

function textOf(key = ''): string {
  return isTextKey(key) ? translated(key) : '';
}

function isTextKey(key = ''): key is TextKey {
  return Object.hasOwn(TEXTS, key);
}
