import type {
  Assistants,
  FeishuBotState,
  PersonalAssistant,
  Question,
  ReplyPart,
  Session,
  StartData,
} from './protocol.ts';

/** What the page asks of the program that serves it. */
export const agent = {
  start: (): Promise<StartData> => ask('start', {}),
  readSession: (id: string): Promise<Session | null> => ask('session/read', { id }),
  savePreference: (id: string, preference: string): Promise<void> =>
    ask('preferences/save', { id, preference }),
  /** Null when the app has nothing for one. */
  feishuBot: (): Promise<FeishuBotState | null> => ask('feishu-bot/state', {}),
  /** The problem is told in the app's words. */
  setUpFeishuBot: (app: object): Promise<{ readonly problem: string | null }> =>
    ask('feishu-bot/set-up', app),

  assistants: (): Promise<Assistants> => ask('assistants', {}),
  /** Without an id, a new one. */
  saveAssistant: (assistant: Partial<PersonalAssistant>): Promise<PersonalAssistant> =>
    ask('assistants/save', assistant),
  removeAssistant: (id: string): Promise<void> => ask('assistants/remove', { id }),

  /** The answer, part by part as it comes. */
  async *answer(question: Question, signal: AbortSignal): AsyncGenerator<ReplyPart> {
    const response = await post('session/ask', question, signal);
    let rest = '';
    for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      const lines = (rest + text).split('\n');
      rest = lines.pop() ?? '';
      for (const line of lines) yield JSON.parse(line);
    }
  },
};

async function ask<Answer>(path: string, body: object): Promise<Answer> {
  return (await post(path, body)).json();
}

async function post(path: string, body: object, signal: AbortSignal | null = null) {
  const request = { method: 'POST', body: JSON.stringify(body), signal };
  const response = await fetch(`/api/${path}`, request);
  if (!response.ok) throw new Error(`${path} answered ${response.status}`);
  return response;
}
