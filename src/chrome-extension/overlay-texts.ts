import type { ChromeDisplayStep, ChromePause, ChromeSessionDisplay } from '../chrome/display.ts';
import { type Bilingual, fillIn, type Language } from '../common/language.ts';
import type { TabRefusal } from './content-script-messages.ts';

// Texts that the user reads in the agent's tabs.

export const PAGE_TEXTS = {
  pause: { zh: '暂停', en: 'Pause' },
  resume: { zh: '继续', en: 'Continue' },
  stop: { zh: '停止', en: 'Stop' },
  reveal: { zh: '在 Orvane AI 里查看', en: 'Show in Orvane AI' },
  'allow-once': { zh: '允许一次', en: 'Allow once' },
  'trust-site': { zh: '始终允许此网站', en: 'Always allow on this site' },
  deny: { zh: '不允许', en: 'Don’t allow' },
  covered: {
    zh: '网页内容遮挡了这个问题。请在 Orvane AI 中回答。',
    en: 'Something on the page covers this question. Answer it in Orvane AI.',
  },
  unconfirmed: {
    zh: '请在 Orvane AI 中确认你的回答。',
    en: 'Confirm your answer in Orvane AI.',
  },
} satisfies Readonly<Record<string, Bilingual>>;

const STEPS: Readonly<Record<string, Bilingual>> = {
  navigate: { zh: '正在打开 {what}', en: 'Opening {what}' },
  tabs_create: { zh: '正在打开 {what}', en: 'Opening {what}' },
  back: { zh: '正在返回上一页', en: 'Going back' },
  forward: { zh: '正在前往下一页', en: 'Going forward' },
  find: { zh: '正在查找「{what}」', en: 'Looking for “{what}”' },
  look: { zh: '正在查看页面', en: 'Looking at the page' },
  read_page: { zh: '正在阅读页面', en: 'Reading the page' },
  get_page_text: { zh: '正在阅读页面', en: 'Reading the page' },
  list_tables: { zh: '正在查看表格', en: 'Checking the tables' },
  read_table: { zh: '正在读取表格', en: 'Reading a table' },
  rows: {
    zh: '正在读取表格第 {first} 到 {last} 行',
    en: 'Reading a table, rows {first} to {last}',
  },
  click: { zh: '正在点击', en: 'Clicking' },
  'click on': { zh: '正在点击「{name}」', en: 'Clicking “{name}”' },
  type: { zh: '正在输入文字', en: 'Typing' },
  key: { zh: '正在按键', en: 'Pressing keys' },
  scroll: { zh: '正在滚动页面', en: 'Scrolling' },
  wait: { zh: '正在等待页面', en: 'Waiting for the page' },
  form_input: { zh: '正在填写表单', en: 'Filling in the form' },
  'form_input on': { zh: '正在填写「{name}」', en: 'Filling in “{name}”' },
  file_upload: { zh: '正在上传文件', en: 'Uploading a file' },
  working: { zh: '正在工作', en: 'Working' },
};

/** Groups the actions of the `computer` tool for the user. */
const INPUTS: Readonly<Record<string, string>> = {
  left_click: 'click',
  right_click: 'click',
  double_click: 'click',
  triple_click: 'click',
  scroll_to: 'scroll',
  hover: 'look',
  screenshot: 'look',
};

export function describeStep(
  step: ChromeDisplayStep & { readonly name?: string },
  locale: Language,
): string {
  const { tool, target = '', rows, name } = step;
  const [input = ''] = tool === 'computer' ? target.split(' ') : [];
  const isHistory = target === 'back' || target === 'forward';
  const kind = isHistory ? target : rows ? 'rows' : input ? (INPUTS[input] ?? input) : tool;
  const words = (name && STEPS[`${kind} on`]) || STEPS[kind];
  const lacksTarget = words?.[locale].includes('{what}') && target === '';
  const text = words && !lacksTarget ? words : STEPS.working;
  return fillIn(text?.[locale] ?? '', { what: target, name: name ?? '', ...rows });
}

const PAUSES: Readonly<Record<string, Bilingual>> = {
  user: { zh: '已暂停', en: 'Paused' },
  'user-input': {
    zh: '你正在操作，Orvane AI 已暂停',
    en: 'Paused while you use this page',
  },
  login: { zh: '请登录，完成后点「继续」', en: 'Sign in, then click Continue' },
  captcha: {
    zh: '请完成验证，然后点「继续」',
    en: 'Complete the verification, then click Continue',
  },
  decision: {
    zh: '请在页面上做出选择，然后点「继续」',
    en: 'Make your choice on the page, then click Continue',
  },
};

const describePause = ({ cause, reason = '' }: ChromePause): Bilingual | undefined =>
  PAUSES[cause === 'handoff' ? reason : cause] ?? PAUSES.user;

const ENDS: Readonly<Record<string, Bilingual>> = {
  deny: { zh: '已拒绝，未执行操作', en: 'Not allowed, so nothing was done' },
  expired: { zh: '等待超时，未执行操作', en: 'No answer in time, so nothing was done' },
};
const IDLE: Bilingual = { zh: 'Orvane AI 当前没有操作', en: 'Orvane AI is idle' };
const ASKING: Bilingual = {
  zh: 'Orvane AI 正在等你回答',
  en: 'Orvane AI is waiting for your answer',
};

/** Returns the text of the bar. */
export function describeSession(session: ChromeSessionDisplay, locale: Language): string {
  const { state, current, pause, confirmResult } = session;
  if (state === 'paused' && pause) return describePause(pause)?.[locale] ?? '';
  if (state === 'awaiting-confirm') return ASKING[locale];
  if (current) return describeStep(current, locale);
  const end = confirmResult && ENDS[confirmResult.answer];
  return (end ?? (state === 'idle' ? IDLE : STEPS.working))?.[locale] ?? '';
}

const REFUSALS: Readonly<Record<string, Bilingual>> = {
  'site-blocked': {
    zh: '你已禁止 Orvane AI 访问 {host}，所以它不能使用这个标签页。可以在扩展的设置中更改。',
    en: 'You blocked Orvane AI on {host}, so it can’t use this tab. You can change this in the extension’s settings.',
  },
  'tab-limit': {
    zh: 'Orvane AI 最多同时使用 {limit} 个标签页。请先从它的标签组中移出一个，再加入这个。',
    en: 'Orvane AI can use up to {limit} tabs at a time. Move one out of its tab group, then add this one again.',
  },
  other: {
    zh: 'Orvane AI 无法使用这个网页，标签页已交还给你。',
    en: 'Orvane AI can’t use this page, so the tab was handed back to you.',
  },
};

export function describeRefusal({ code, host = '', limit = 0 }: TabRefusal, locale: Language) {
  const text = REFUSALS[code] ?? REFUSALS.other;
  return fillIn(text?.[locale] ?? '', { host, limit });
}
