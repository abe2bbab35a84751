import type { Bilingual } from '../../../src/common/language.ts';
import { agent } from './agent.ts';
import { createElement, queryElement } from './dom.ts';
import { createForm } from './form.ts';
import { createTextElement, setTranslatedText } from './texts.ts';

const TEXTS = {
  title: { zh: '飞书机器人', en: 'Feishu bot' },
  about: {
    zh: '机器人在飞书里代你回答同事。请填写它在飞书开放平台上的 App ID 和 App Secret。',
    en: 'The bot answers your colleagues in Feishu for you. Enter its App ID and App Secret from the Feishu open platform.',
  },
  appId: { zh: 'App ID', en: 'App ID' },
  appSecret: { zh: 'App Secret', en: 'App Secret' },
  connect: { zh: '连接机器人', en: 'Connect the bot' },
  none: { zh: '还没有连接机器人。', en: 'No bot is connected yet.' },
  connected: { zh: '机器人已连接', en: 'The bot is connected' },
  connecting: {
    zh: '机器人没有连上飞书，正在重试…',
    en: 'The bot is not connected to Feishu. Trying again…',
  },
  refused: {
    zh: '飞书不接受这个 App ID 和 App Secret。请检查后重新填写。',
    en: 'Feishu does not accept this App ID and App Secret. Check them, and enter them again.',
  },
  notSaved: {
    zh: '没能保存 App Secret。请稍后再试。',
    en: 'The App Secret was not saved. Try again later.',
  },
} as const satisfies Record<string, Bilingual>;

/** Texts for error codes of the app. */
const PROBLEMS: Readonly<Record<string, Bilingual>> = {
  'bad-request': {
    zh: '请检查 App ID（以 cli_ 开头）和 App Secret。',
    en: 'Check the App ID, which begins with cli_, and the App Secret.',
  },
  'encryption-unavailable': {
    zh: '这台电脑无法加密 App Secret。请解锁系统的密钥环，然后再试。',
    en: 'This computer cannot encrypt the App Secret. Unlock its keyring, then try again.',
  },
};

const REFRESH_INTERVAL_MS = 1000;

/** Shows the bot in the settings: whether it is connected, and the form to connect it. */
export async function showFeishuBot(): Promise<void> {
  const initial = await agent.feishuBot();
  if (!initial) return;
  const group = queryElement('#feishu-bot', HTMLElement);
  const state = createElement('p', { className: 'quiet', role: 'status' });
  const notice = createElement('p', { className: 'notice', role: 'alert', hidden: true });

  const { appId, appSecret, connect } = TEXTS;
  const form = createForm({ appId, appSecret }, connect, async (app) => {
    const { problem } = await agent.setUpFeishuBot(app);
    notice.hidden = problem === null;
    if (problem !== null) setTranslatedText(notice, PROBLEMS[problem] ?? TEXTS.notSaved);
    return problem === null;
  });
  queryElement('[name="appSecret"]', HTMLInputElement, form).type = 'password';

  group.append(
    createTextElement('h2', TEXTS.title),
    createTextElement('p', TEXTS.about, { className: 'quiet' }),
    state,
    form,
    notice,
  );
  group.hidden = false;
  setTranslatedText(state, TEXTS[initial]);
  setInterval(async () => {
    if (!group.checkVisibility()) return;
    const current = await agent.feishuBot().catch(() => null);
    if (current) setTranslatedText(state, TEXTS[current]);
  }, REFRESH_INTERVAL_MS);
}
