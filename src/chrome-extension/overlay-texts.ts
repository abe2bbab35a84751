import type { ChromeDisplayStep, ChromePause, ChromeSessionDisplay } from '../chrome/display.ts';
import { type Bilingual, fillIn, type Language } from '../common/language.ts';
import type { TabRefusal } from './content-script-messages.ts';

// What the person reads in the agent's tabs: calm, short, and in their words rather than the tools'.

export const PAGE_TEXTS = {
  pause: { zh: '暂停', en: 'Pause' },
  resume: { zh: '继续', en: 'Continue' },
  stop: { zh: '停止', en: 'Stop' },
  reveal: { zh: '在 Orvane AI 里查看', en: 'Show in Orvane AI' },
  'allow-once': { zh: '允许这一次', en: 'Allow once' },
  'trust-site': { zh: '一直允许此网站', en: 'Always on this site' },
  deny: { zh: '不允许', en: 'Don’t allow' },
  covered: {
    zh: '网页盖住了这个问题。请在 Orvane AI 里回答。',
    en: 'The page covers this question. Please answer it in Orvane AI.',
  },
} satisfies Readonly<Record<string, Bilingual>>;

const STEPS: Readonly<Record<string, Bilingual>> = {
  navigate: { zh: '正在打开 {what}', en: 'Opening {what}' },
  tabs_create: { zh: '正在打开 {what}', en: 'Opening {what}' },
  back: { zh: '正在返回上一页', en: 'Going back' },
  forward: { zh: '正在前往下一页', en: 'Going forward' },
  find: { zh: '正在找“{what}”', en: 'Looking for “{what}”' },
  look: { zh: '正在看页面', en: 'Looking at the page' },
  read_page: { zh: '正在阅读页面', en: 'Reading the page' },
  get_page_text: { zh: '正在阅读页面', en: 'Reading the page' },
  list_tables: { zh: '正在看表格', en: 'Looking at the tables' },
  read_table: { zh: '正在读表格', en: 'Reading a table' },
  rows: {
    zh: '正在读表格，第 {first} 到 {last} 行',
    en: 'Reading a table, rows {first} to {last}',
  },
  click: { zh: '正在点击', en: 'Clicking' },
  'click on': { zh: '正在点击“{name}”', en: 'Clicking “{name}”' },
  type: { zh: '正在输入文字', en: 'Typing' },
  key: { zh: '正在按键', en: 'Pressing keys' },
  scroll: { zh: '正在滚动页面', en: 'Scrolling' },
  wait: { zh: '正在等页面', en: 'Waiting for the page' },
  form_input: { zh: '正在填写表单', en: 'Filling in the form' },
  'form_input on': { zh: '正在填写“{name}”', en: 'Filling in “{name}”' },
  file_upload: { zh: '正在上传文件', en: 'Uploading a file' },
  working: { zh: '正在工作', en: 'Working' },
};

/** What the mouse and the keyboard are used for, in fewer kinds than the tool has. */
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
    zh: '你在操作，Orvane AI 先停下了',
    en: 'You are at work here, so Orvane AI waits',
  },
  login: { zh: '请你登录，完成后点“继续”', en: 'Please sign in, then press Continue' },
  captcha: { zh: '请你完成验证，然后点“继续”', en: 'Please solve the check, then press Continue' },
  decision: { zh: '请你来决定，然后点“继续”', en: 'This is yours to decide. Then press Continue' },
};

const describePause = ({ cause, reason = '' }: ChromePause): Bilingual | undefined =>
  PAUSES[cause === 'handoff' ? reason : cause] ?? PAUSES.user;

const ENDS: Readonly<Record<string, Bilingual>> = {
  deny: { zh: '好的，没有做', en: 'All right, it was not done' },
  expired: { zh: '没有等到回答，所以没有做', en: 'Nobody answered, so it was not done' },
};
const IDLE: Bilingual = { zh: 'Orvane AI 现在没有操作', en: 'Orvane AI is not doing anything now' };
const ASKING: Bilingual = { zh: 'Orvane AI 在等你回答', en: 'Orvane AI waits for your answer' };

/** The one line of the bar. */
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
    zh: '你禁止了 Orvane AI 访问 {host}，所以这个标签页没有交给它。',
    en: 'You have blocked {host} for Orvane AI, so it does not get this tab.',
  },
  'tab-limit': {
    zh: 'Orvane AI 同时最多用 {limit} 个标签页，所以这一个还是你的。',
    en: 'Orvane AI uses {limit} tabs at a time, so this one is still yours.',
  },
  other: {
    zh: 'Orvane AI 不能使用这个网页，所以这个标签页还是你的。',
    en: 'Orvane AI may not use this page, so the tab is still yours.',
  },
};

export function describeRefusal({ code, host = '', limit = 0 }: TabRefusal, locale: Language) {
  const text = REFUSALS[code] ?? REFUSALS.other;
  return fillIn(text?.[locale] ?? '', { host, limit });
}
