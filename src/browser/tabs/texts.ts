import type { Bilingual } from '../../common/language.ts';
import type { AgentHandoffReason } from '../../page-automation/handoff.ts';

interface NoticeText {
  readonly title: Bilingual;
  readonly body: Bilingual;
}

export const hiddenWindowNotice: NoticeText = {
  title: { zh: '请恢复 Orvane AI 窗口', en: 'Restore the Orvane AI window' },
  body: {
    zh: '窗口最小化或隐藏时，Agent 无法在网页上点击或按键。恢复窗口后 Agent 可以继续。',
    en: 'While the window is minimized or hidden, the agent cannot click or press keys on web pages. Restore it so the agent can continue.',
  },
};

export const handoffTitle: Bilingual = {
  zh: 'Agent 需要你接管浏览器',
  en: 'The agent needs you in its browser',
};

export const handoffBodies: Readonly<Record<AgentHandoffReason, Bilingual>> = {
  login: {
    zh: '需要你登录网站。请打开 Orvane AI 窗口处理，完成后点「交还」。',
    en: 'A site needs you to sign in. Open the Orvane AI window, then click Hand back when done.',
  },
  captcha: {
    zh: '遇到了验证码。请打开 Orvane AI 窗口处理，完成后点「交还」。',
    en: 'A verification check needs you. Open the Orvane AI window, then click Hand back when done.',
  },
  decision: {
    zh: '需要你确认页面上的内容。请打开 Orvane AI 窗口处理，完成后点「交还」。',
    en: 'The agent needs your decision on a page. Open the Orvane AI window, then click Hand back when done.',
  },
};
