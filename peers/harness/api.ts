import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import type { AssistantStore } from './assistants.ts';
import type { BrowserPlugin } from './browser-plugin.ts';
import type { CloudFilesPlugin } from './cloud-files-plugin.ts';
import type { FeishuPlugin } from './feishu-plugin.ts';
import { askModel, type BrokerAccess, IncompleteReplyError } from './gateway.ts';
import type { Home, LibraryFolder } from './home.ts';
import packageDescription from './package.json' with { type: 'json' };
import type { Message, ReplyPart, StartData } from './page/protocol.ts';
import type { Scenarios } from './scenarios.ts';
import { createVisionHandler } from './vision.ts';

/** Answers the request's JSON, by itself or by what it returns. Nothing means a bad request. */
export type Handler = (
  body: Readonly<Record<string, unknown>>,
  response: ServerResponse,
) => unknown;

export interface ApiOptions {
  readonly home: Home;
  readonly assistants: AssistantStore;
  readonly broker: BrokerAccess | undefined;
  readonly scenarios: Scenarios;
  readonly browser: Promise<BrowserPlugin | undefined>;
  readonly files: CloudFilesPlugin | undefined;
  readonly feishuBot: FeishuPlugin | undefined;
}

const PREFERENCES: Readonly<Record<string, readonly unknown[]>> = {
  locale: ['zh', 'en'],
  'ui-theme': ['light', 'dark', 'system'],
};

/** In a question: the agent looks at it first. */
const ADDRESS = /https?:\/\/\S+/;

/** What the page asks of the agent, and the app, by path. */
export function createApi({
  home,
  assistants,
  broker,
  scenarios,
  browser,
  files,
  feishuBot,
}: ApiOptions): ReadonlyMap<string, Handler> {
  function start(_: unknown, response: ServerResponse): StartData {
    const exitCode = scenarios.get('exit-after-page');
    if (exitCode !== undefined) response.on('finish', () => process.exit(exitCode));
    return {
      version: packageDescription.version,
      folder: process.cwd(),
      models: broker?.models ?? [],
      sessions: home.sessions().map(({ id, title }) => ({ id, title })),
      failedPlugins: scenarios.has('boot-failure') ? ['quiet-notes', 'team-calendar'] : [],
    };
  }

  const ask: Handler = async ({ session: id, model, text }, response) => {
    const known = typeof id === 'string' ? home.session(id) : undefined;
    const messages = withQuestion(known?.messages ?? [], text);
    if (!broker || typeof model !== 'string' || messages.length === 0) return undefined;

    const session = { id: known?.id ?? randomUUID(), title: known?.title ?? titleOf(messages) };
    const save = (whole: readonly Message[]) =>
      home.saveSession({ ...session, changed: Date.now(), messages: whole });
    const say = (part: ReplyPart) => response.write(`${JSON.stringify(part)}\n`);
    save(messages);

    response.writeHead(200, {
      'content-type': 'application/x-ndjson',
      'cache-control': 'no-store',
    });
    say({ kind: 'session', session });
    const stopped = new AbortController();
    response.on('close', () => stopped.abort());

    const turn = { session, number: messages.length };
    const pages = await browser;
    let answer: Message = { role: 'assistant', content: '' };
    const tell = (piece: string) => {
      answer = { ...answer, content: answer.content + piece };
      say({ kind: 'text', text: piece });
    };
    try {
      const question = messages.at(-1)?.content ?? '';
      const [address] = ADDRESS.exec(question) ?? [];
      if (address && pages) {
        tell(`→ ${await pages.open(turn, address, stopped.signal)}\n\n`);
      }
      const file = await files?.workOn(question, stopped.signal);
      if (file) tell(`→ ${file}\n\n`);
      for await (const piece of askModel(broker, model, messages, stopped.signal)) tell(piece);
    } catch (error) {
      if (!stopped.signal.aborted) {
        const failure = error instanceof IncompleteReplyError ? error.message : '';
        answer = { ...answer, failure };
        say({ kind: 'failure', message: failure });
      }
    }
    if (answer.content || answer.failure !== undefined) save([...messages, answer]);
    await pages?.turnEnded(turn).catch(() => {});
    response.end();
  };

  /** Those of the paths that lie in the agent's library. */
  const listedIn =
    (...folders: readonly LibraryFolder[]): Handler =>
    ({ paths }) =>
      Array.isArray(paths)
        ? { paths: paths.filter((path) => home.keeps(path, folders)) }
        : undefined;

  return new Map<string, Handler>([
    ['/api/desktop-library.indexed', listedIn('outputs', 'attachments')],
    ['/api/desktop-library.trashable', listedIn('outputs')],
    [
      '/api/desktop-assistant.upload-source',
      ({ id }, response) => {
        const assistant = assistants.find(id);
        if (!assistant) response.writeHead(404).end();
        return { assistant, builtinSkillNames: builtinSkills() };
      },
    ],
    ['/api/browser-use.look', createVisionHandler(scenarios)],
    ['/api/assistants', assistants.list],
    ['/api/assistants/save', assistants.save],
    ['/api/assistants/remove', ({ id }) => assistants.remove(id)],
    ['/api/start', start],
    ['/api/session/read', ({ id }) => home.session(String(id)) ?? null],
    ['/api/session/ask', ask],
    ['/api/feishu-bot/state', () => feishuBot?.state() ?? null],
    [
      '/api/feishu-bot/set-up',
      async ({ appId, appSecret }) => ({
        problem: (await feishuBot?.setUp(String(appId), String(appSecret))) ?? null,
      }),
    ],
    [
      '/api/session/list',
      () => {
        const cwd = process.cwd();
        const items = home.sessions().map(({ id: sessionId }) => ({ sessionId, cwd }));
        return { result: { ok: true, value: { items } } };
      },
    ],
    [
      '/api/preferences/save',
      ({ id, preference }) => {
        if (!PREFERENCES[String(id)]?.includes(preference)) return undefined;
        home.savePreference(String(id), String(preference));
        return {};
      },
    ],
  ]);
}

/** Those that the app brings along. */
function builtinSkills(): readonly string[] {
  const folder = process.env.RAVK_BUNDLED_SKILL_DIR;
  return folder ? readdirSync(folder) : [];
}

/** Without a new question the last one is asked again, and its answer forgotten. */
function withQuestion(messages: readonly Message[], text: unknown): readonly Message[] {
  if (typeof text === 'string') return [...messages, { role: 'user', content: text }];
  return messages.slice(0, messages.findLastIndex(({ role }) => role === 'user') + 1);
}

function titleOf([question]: readonly Message[]): string {
  return question?.content.trim().split('\n')[0]?.slice(0, 200) ?? '';
}
