import { htmlPage, languageOf } from '../common/html-page.ts';
import { FEISHU_APP } from './app.ts';

const TEXTS = {
  title: { zh: '飞书：与机器人聊天', en: 'Feishu: a chat with the bot' },
  about: {
    zh: '在这个页面上，你是机器人主人的同事。请先在 Orvane AI 的「设置 → 飞书机器人」中填写这两项，机器人就会回答：',
    en: 'On this page, you are a colleague of the bot’s owner. Enter these in Orvane AI under Settings → Feishu bot, and the bot will reply:',
  },
  write: { zh: '写给机器人', en: 'Write to the bot' },
  send: { zh: '发送', en: 'Send' },
} as const;

/** Returns the page on which a colleague writes to the bot and reads its replies. */
export function chatPage(accept: string | undefined): string {
  const language = languageOf(accept);
  const text = (key: keyof typeof TEXTS) => TEXTS[key][language];
  return htmlPage(
    language,
    text('title'),
    `<p>${text('about')}</p>
    <p>App ID <code>${FEISHU_APP.id}</code><br>App Secret <code>${FEISHU_APP.secret}</code></p>
    <form>
      <fieldset aria-live="polite"></fieldset>
      <input type="text" name="text" required autocomplete="off" placeholder="${text('write')}" aria-label="${text('write')}">
      <button>${text('send')}</button>
    </form>
    <script>${SCRIPT}</script>`,
  );
}

const SCRIPT = `
  const form = document.querySelector('form');
  const chat = form.querySelector('fieldset');
  async function refresh() {
    const { messages } = await (await fetch('/chat')).json();
    chat.replaceChildren(...messages.map(({ from, text }) => {
      const line = document.createElement('p');
      const name = document.createElement('strong');
      name.textContent = from;
      line.append(name, text);
      return line;
    }));
  }
  form.onsubmit = async (event) => {
    event.preventDefault();
    const body = new URLSearchParams(new FormData(form));
    form.reset();
    await fetch('/chat', { method: 'POST', body });
    await refresh();
  };
  setInterval(refresh, 500);
  refresh();
`;
