import type { Bilingual, Language } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';

const TEXTS = {
  noAnswer: { zh: '智能体没有回应。', en: 'The agent does not answer.' },

  newConversation: { zh: '新对话', en: 'New conversation' },
  conversations: { zh: '对话', en: 'Conversations' },
  desktop: { zh: '桌面接口', en: 'Desktop' },
  settings: { zh: '设置', en: 'Settings' },
  signOut: { zh: '退出登录', en: 'Sign out' },
  showSidebar: { zh: '显示边栏', en: 'Show sidebar' },
  hideSidebar: { zh: '隐藏边栏', en: 'Hide sidebar' },

  greeting: { zh: '今天想做些什么？', en: 'What would you like to work on?' },
  ask: { zh: '问点什么，或交代一件事', en: 'Ask a question, or hand over a task' },
  model: { zh: '模型', en: 'Model' },
  send: { zh: '发送', en: 'Send' },
  stop: { zh: '停止', en: 'Stop' },
  cutShort: { zh: '回答没有完整送达。', en: 'The answer did not arrive whole.' },
  askAgain: { zh: '再问一次', en: 'Ask again' },
  noModels: {
    zh: '目前没有可用的模型，智能体还无法回答。',
    en: 'The agent has no model to answer with right now.',
  },
  lookAgain: { zh: '重试', en: 'Try again' },
  exportSession: { zh: '导出对话', en: 'Export conversation' },
  copy: { zh: '复制', en: 'Copy' },
  close: { zh: '关闭', en: 'Close' },

  writeToTeam: { zh: '写给团队', en: 'Write to your team' },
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
  notOpened: { zh: '这个网址不能在这里打开。', en: 'This address cannot be opened here.' },
  agents: { zh: '智能体正在使用这个页面。', en: 'The agent is using this page.' },
  yours: { zh: '页面由你操作，智能体在等待。', en: 'The page is yours, and the agent waits.' },
  login: { zh: '智能体请你在这里登录。', en: 'The agent asks you to sign in here.' },
  captcha: { zh: '智能体请你在这里完成验证。', en: 'The agent asks you to pass the check here.' },
  decision: { zh: '智能体请你在这里做决定。', en: 'The agent asks you to decide here.' },
  takeOver: { zh: '接管', en: 'Take over' },
  handBack: { zh: '交还', en: 'Hand back' },
  pageStopped: {
    zh: '这个页面停止了运行，重新加载即可恢复。',
    en: 'This page has stopped. Reload it to go on.',
  },

  language: { zh: '语言', en: 'Language' },
  appearance: { zh: '外观', en: 'Appearance' },
  light: { zh: '浅色', en: 'Light' },
  dark: { zh: '深色', en: 'Dark' },
  system: { zh: '跟随系统', en: 'System' },
  notSaved: {
    zh: '这项设置没有保存下来，请再试一次。',
    en: 'This setting was not saved. Please try again.',
  },
  websites: { zh: '内置浏览器的网站权限', en: 'What the agent may do on websites' },
  website: {
    zh: '网站，如 example.com 或 *.example.com',
    en: 'A website, such as example.com or *.example.com',
  },
  noWebsite: { zh: '这不是一个网站。', en: 'This is not a website.' },
  add: { zh: '添加', en: 'Add' },
  remove: { zh: '移除', en: 'Remove' },
  block: { zh: '禁止', en: 'Blocked' },
  read: { zh: '只读', en: 'Read only' },
  operate: { zh: '可操作', en: 'May act' },
  version: { zh: '智能体版本', en: 'Agent version' },

  desktopAbout: {
    zh: '桌面应用向本页提供的接口。选择一项即可调用；以 on 开头的会持续收听。',
    en: 'What the desktop app offers to this page. Choose one to call it; those that begin with “on” keep listening.',
  },
  missing: { zh: '本页没有：', en: 'Not on this page:' },
  arguments: { zh: '参数（JSON，以逗号分隔）', en: 'Arguments, as JSON with commas' },
  call: { zh: '调用', en: 'Call' },
  end: { zh: '结束', en: 'End' },
} as const satisfies Record<string, Bilingual>;

export type TextKey = keyof typeof TEXTS;

/** The document's language is the page's. */
export function language(): Language {
  return document.documentElement.lang === 'en' ? 'en' : 'zh';
}

export function translated(key: TextKey): string {
  return TEXTS[key][language()];
}

/** An element whose text follows the language. Sections bring texts of their own. */
export function setTranslatedText(element: HTMLElement, text: TextKey | Bilingual): void {
  const words = typeof text === 'string' ? TEXTS[text] : text;
  Object.assign(element.dataset, words);
  element.textContent = words[language()];
}

/** A new one. */
export function createTextElement<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  text: TextKey | Bilingual,
  properties: Partial<HTMLElementTagNameMap[Name]> = {},
): HTMLElementTagNameMap[Name] {
  const element = createElement(name, properties);
  setTranslatedText(element, text);
  return element;
}

/** In the words of somebody else. */
export function setLiteralText(element: HTMLElement, text: string): void {
  delete element.dataset.zh;
  element.textContent = text;
}

export function setLanguage(chosen: Language): void {
  document.documentElement.lang = chosen;
  translate(document);
}

/** Fills in the texts that the elements name: their own, their label, their placeholder. */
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
