import { type Bilingual, fillIn, type Language } from '../../common/language.ts';
import type { ChromeConfirmQuestion, ChromeConfirmRequest } from '../confirmation.ts';

const TITLES: Readonly<Record<ChromeConfirmQuestion['action'], Bilingual>> = {
  click: { zh: '要点击「{name}」吗？', en: 'Click "{name}"?' },
  type: { zh: '要在「{name}」中输入吗？', en: 'Type into "{name}"?' },
  press_key: { zh: '要按 {input} 吗？', en: 'Press {input}?' },
  select_option: { zh: '要在「{name}」中选择「{input}」吗？', en: 'Choose "{input}" in "{name}"?' },
  file_upload: { zh: '要上传 {input} 吗？', en: 'Upload {input}?' },
  read: { zh: '要让 Orvane AI 读取 {host} 的页面吗？', en: 'Let Orvane AI read pages on {host}?' },
};
/** Titles for a target without a name. */
const UNNAMED_TITLES: Partial<typeof TITLES> = {
  click: { zh: '要在页面上点击吗？', en: 'Click on the page?' },
  type: { zh: '要在当前输入框中输入吗？', en: 'Type into the focused field?' },
  select_option: { zh: '要选择「{input}」吗？', en: 'Choose "{input}"?' },
};
const REASONS: Readonly<Record<ChromeConfirmQuestion['reasons'][number]['kind'], Bilingual>> = {
  'form-submit': { zh: '会提交表单', en: 'submits a form' },
  keyword: {
    zh: '名称含高危词「{keyword}」',
    en: 'its name contains the high-risk word "{keyword}"',
  },
  declared: { zh: 'Agent 标记为高危', en: 'the Agent marked it high-risk' },
};

export function chromeConfirmText(
  { action, target, input = '', host, reasons }: ChromeConfirmQuestion,
  locale: Language,
): ChromeConfirmRequest['text'] {
  const name = withoutQuotes(target.name);
  const title = (name === '' && UNNAMED_TITLES[action]) || TITLES[action];
  // The page has named its options. Keys and files come from the agent, and a key can be a quotation mark.
  const shownInput = action === 'select_option' ? withoutQuotes(input) : input;
  return {
    title: fillIn(title[locale], { name, input: shownInput, host }),
    reasons: reasons.map((reason) =>
      fillIn(REASONS[reason.kind][locale], reason.kind === 'keyword' ? reason : {}),
    ),
  };
}

/** Characters that are quotation marks or look like them, and those that change the text's direction. */
const QUOTES =
  /[\p{Quotation_Mark}\p{Bidi_Control}`´\u02b9-\u02bf\u02ca\u02cb\u02dd\u02ee\u02f5\u02f6\u05f3\u05f4\u2032-\u2037\u2057\u275b-\u2760\u3003\u{1f676}-\u{1f678}]/gu;
const APOSTROPHE = /(?<=\p{L})['’](?=\p{L})/u;

/**
 * Removes quotation marks, but not the apostrophe in "Don't". With them, a page could give a button a
 * name that seems to end early and to continue the question.
 */
function withoutQuotes(text: string): string {
  return text
    .split(APOSTROPHE)
    .map((part) => part.replace(QUOTES, ''))
    .join('’')
    .trim();
}

const NOTICE_TITLE: Bilingual = {
  zh: '需要你确认浏览器操作',
  en: 'Confirm a browser action',
};
const NOTICES: Readonly<Record<ChromeConfirmQuestion['kind'], Bilingual>> = {
  'high-risk': {
    zh: 'Agent 要在 Chrome 中执行一个高危操作，正在等你确认。点击查看。',
    en: 'The agent wants to do a high-risk action in Chrome and is waiting for you. Click to view.',
  },
  site: {
    zh: 'Agent 想在一个未设置权限的网站上操作，正在等你确认。点击查看。',
    en: 'The agent wants to act on a site with no permission set and is waiting for you. Click to view.',
  },
};

export interface NoticeText {
  readonly title: string;
  readonly body: string;
}

export function chromeConfirmNoticeText(
  kind: ChromeConfirmQuestion['kind'],
  locale: Language,
): NoticeText {
  return { title: NOTICE_TITLE[locale], body: NOTICES[kind][locale] };
}

const HANDOFF_TITLE: Bilingual = {
  zh: 'Agent 需要你在 Chrome 中操作',
  en: 'The agent needs you in Chrome',
};
const HANDOFF_BODY: Bilingual = {
  zh: '请在 Chrome 中完成这一步，然后点「继续」。点击查看。',
  en: 'Do this step in Chrome, then click Continue there. Click to view.',
};

export function chromeHandoffNoticeText(locale: Language): NoticeText {
  return { title: HANDOFF_TITLE[locale], body: HANDOFF_BODY[locale] };
}
