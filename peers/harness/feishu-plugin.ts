import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { askModel, type BrokerAccess, IncompleteReplyError } from './gateway.ts';
import type { Home } from './home.ts';
import type { FeishuBotState } from './page/protocol.ts';

/**
 * The harness's Feishu plugin. It answers the user's colleagues, and reaches Feishu through the
 * app.
 */
export interface FeishuPlugin {
  state(): FeishuBotState;
  /** Saves the secret in the app, and connects. Returns the app's error code if that fails. */
  setUp(appId: string, appSecret: string): Promise<string | undefined>;
}

/** A message to the bot, as Feishu sends it. */
interface IncomingMessage {
  readonly chat: string;
  readonly speaker: { readonly id: string; readonly name: string };
  readonly text: string;
}

const PLATFORM = 'https://open.feishu.cn/bot';
const RETRY_MS = 1000;
const REPLY_TIMEOUT_MS = 60_000;
const FAILURE = {
  zh: '现在答不上来，请稍后再试。',
  en: 'I cannot answer right now. Please try again later.',
} as const;

/** Returns undefined if the app has no bridge to Feishu. */
export function createFeishuPlugin(
  environment: Readonly<Record<string, string | undefined>>,
  home: Home,
  broker: BrokerAccess | undefined,
): FeishuPlugin | undefined {
  const port = environment.RAVK_FEISHU_BOT_PORT;
  const token = environment.RAVK_FEISHU_BOT_TOKEN;
  if (!port || !token) return undefined;
  const authorization = `Bearer ${token}`;
  let connection: WebSocket | undefined;
  /** False if the bot was connected by another user of this computer. */
  let hasSecret = true;
  /** True if Feishu does not accept the App ID and secret. */
  let isRefused = false;
  let ticket = '';

  async function ask(route: string, body: object) {
    const response = await fetch(`http://127.0.0.1:${port}/v1/feishu-bot/${route}`, {
      method: 'POST',
      headers: { authorization },
      body: JSON.stringify(body),
    });
    return Object(await response.json());
  }

  function askFeishu(path: string, body: object) {
    return fetch(`http://127.0.0.1:${port}/v1/feishu-bot/network/http`, {
      method: 'POST',
      headers: {
        authorization,
        'content-type': 'application/json',
        'x-ravk-feishu-target': `${PLATFORM}/${path}`,
        'x-ravk-feishu-upstream-authorization': `Bearer ${ticket}`,
      },
      body: JSON.stringify(body),
    });
  }

  /** Connects to Feishu, and settles when the connection has ended. */
  async function connect(appId: string): Promise<void> {
    const { result, error } = await ask('credentials/read', { appId });
    hasSecret = error?.code !== 'not-found';
    if (!result) return;
    const response = await askFeishu('connect', { id: appId, secret: result.appSecret });
    isRefused = response.status === 403;
    if (!response.ok) return;
    const { address, ticket: fresh } = Object(await response.json());
    ticket = fresh;
    const socket = new WebSocket(`ws://127.0.0.1:${port}/`, {
      headers: { authorization, 'x-ravk-feishu-target': address },
    });
    socket.on('message', (data) => {
      replyTo(JSON.parse(String(data)), appId).catch((error) =>
        console.error(`A colleague in Feishu got no reply. ${error}`),
      );
    });
    connection = socket;
    await once(socket, 'close');
  }

  async function replyTo({ chat, speaker, text }: IncomingMessage, appId: string): Promise<void> {
    const { ok, status } = await askFeishu('messages', { chat, text: await askAgent(text) });
    if (!ok) throw new Error(`Feishu responded with status ${status}.`);
    const event = {
      event_id: randomUUID(),
      occurred_at: Date.now(),
      platform: 'feishu',
      bot_app_id: appId,
      chat_type: 'p2p',
      chat_id: chat,
      speaker_open_id: speaker.id,
      speaker_name: speaker.name,
      speaker_is_owner: false,
      action: 'message',
    };
    await ask('audit', { events: [event] });
  }

  async function askAgent(text: string): Promise<string> {
    const [model] = broker?.models ?? [];
    try {
      if (!broker || !model) throw new IncompleteReplyError();
      let reply = '';
      const question = [{ role: 'user', content: text }] as const;
      const signal = AbortSignal.timeout(REPLY_TIMEOUT_MS);
      for await (const piece of askModel(broker, model.id, question, signal)) reply += piece;
      return reply;
    } catch {
      const { result } = await ask('locale', {});
      return FAILURE[result.language === 'en' ? 'en' : 'zh'];
    }
  }

  async function stayConnected(): Promise<never> {
    for (;;) {
      const appId = home.feishuAppId();
      if (appId) await connect(appId).catch(() => {});
      await wait(RETRY_MS);
    }
  }
  void stayConnected();

  return {
    state() {
      if (connection?.readyState === WebSocket.OPEN) return 'connected';
      if (!hasSecret || !home.feishuAppId()) return 'none';
      return isRefused ? 'refused' : 'connecting';
    },
    async setUp(appId, appSecret) {
      const { error } = await ask('credentials/write', { appId, appSecret });
      if (error) return error.code;
      home.saveFeishuAppId(appId);
      isRefused = false;
      connection?.close();
      return undefined;
    },
  };
}
