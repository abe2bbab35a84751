import type {
  Assistants,
  FeishuBotState,
  PersonalAssistant,
  Question,
  ReplyPart,
  Session,
  StartData,
} from './protocol.ts';

/** A harness that does not respond must not keep the user from stopping a reply. */
const STOP_TIMEOUT_MS = 1000;

/** The page's requests to the harness, which also serves the page. */
export const agent = {
  start: (): Promise<StartData> => ask('start', {}),
  readSession: (id: string): Promise<Session | null> => ask('session/read', { id }),
  /** Call when the user opens a conversation. The harness closes the web pages of the others. */
  showSession: (session: string | undefined): Promise<void> => ask('session/show', { session }),
  savePreference: (id: string, preference: string): Promise<void> =>
    ask('preferences/save', { id, preference }),
  /** Returns null if the app has no bridge to Feishu. */
  feishuBot: (): Promise<FeishuBotState | null> => ask('feishu-bot/state', {}),
  /** The problem is the app's error code. */
  setUpFeishuBot: (app: object): Promise<{ readonly problem: string | null }> =>
    ask('feishu-bot/set-up', app),

  assistants: (): Promise<Assistants> => ask('assistants', {}),
  /** Creates an assistant if there is no id. */
  saveAssistant: (assistant: Partial<PersonalAssistant>): Promise<PersonalAssistant> =>
    ask('assistants/save', assistant),
  removeAssistant: (id: string): Promise<void> => ask('assistants/remove', { id }),

  /** Yields the parts of the reply as they arrive. */
  async *answer(question: Question, signal: AbortSignal): AsyncGenerator<ReplyPart> {
    const response = await post('session/ask', question, signal);
    let rest = '';
    for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      const lines = (rest + text).split('\n');
      rest = lines.pop() ?? '';
      for (const line of lines) yield JSON.parse(line);
    }
  },
  /** Ends the reply that is being written, and keeps what there is of it. */
  async stop(session: string): Promise<void> {
    await post('session/stop', { session }, AbortSignal.timeout(STOP_TIMEOUT_MS));
  },
};

async function ask<Result>(path: string, body: object): Promise<Result> {
  return (await post(path, body)).json();
}

async function post(path: string, body: object, signal: AbortSignal | null = null) {
  const request = { method: 'POST', body: JSON.stringify(body), signal };
  const response = await fetch(`/api/${path}`, request);
  if (!response.ok) throw new Error(`${path} failed with status ${response.status}`);
  return response;
}
