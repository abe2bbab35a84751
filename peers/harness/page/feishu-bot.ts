import type { Bilingual } from '../../../src/common/language.ts';
import { agent } from './agent.ts';
import { createElement, queryElement } from './dom.ts';
import { createForm } from './form.ts';
import type { FeishuBotState } from './protocol.ts';
import { createTextElement, setLiteralText, setTranslatedText } from './texts.ts';

const TEXTS = {
  title: { zh: '飞书机器人', en: 'Feishu bot' },
  about: { zh: '它在飞书里代你回答同事。', en: 'It answers your colleagues in Feishu for you.' },
  appId: { zh: 'App ID', en: 'App ID' },
  appSecret: { zh: 'App Secret', en: 'App Secret' },
  connect: { zh: '连接机器人', en: 'Connect the bot' },
  none: { zh: '还没有机器人', en: 'No bot yet' },
  connected: { zh: '机器人已连接', en: 'The bot is connected' },
  notConnected: { zh: '机器人没有连上飞书', en: 'The bot has no connection to Feishu' },
} as const satisfies Record<string, Bilingual>;

const LOOK_AGAIN_MS = 1000;

/** The bot's group in the settings: whether it is connected, and how it comes to be. */
export async function showFeishuBot(): Promise<void> {
  const first = await agent.feishuBot();
  if (!first) return;
  const group = queryElement('#feishu-bot', HTMLElement);
  const state = createElement('p', { className: 'state', role: 'status' });
  const notice = createElement('p', { className: 'notice', role: 'alert', hidden: true });

  function show({ appId, connected }: FeishuBotState): void {
    setTranslatedText(state, connected ? TEXTS.connected : appId ? TEXTS.notConnected : TEXTS.none);
  }

  const { appId, appSecret, connect } = TEXTS;
  const form = createForm({ appId, appSecret }, connect, async (app) => {
    const { problem } = await agent.setUpFeishuBot(app);
    notice.hidden = problem === null;
    setLiteralText(notice, problem ?? '');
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
  show(first);
  setInterval(async () => {
    if (!group.checkVisibility()) return;
    const now = await agent.feishuBot().catch(() => null);
    if (now) show(now);
  }, LOOK_AGAIN_MS);
}
