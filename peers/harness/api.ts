import { readdirSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import type { AssistantStore } from './assistants.ts';
import type { BrowserPlugin } from './browser-plugin.ts';
import type { CloudFilesPlugin } from './cloud-files-plugin.ts';
import type { FeishuPlugin } from './feishu-plugin.ts';
import type { BrokerAccess } from './gateway.ts';
import type { Home, LibraryFolder } from './home.ts';
import packageDescription from './package.json' with { type: 'json' };
import type { StartData } from './page/protocol.ts';
import { createReplies } from './replies.ts';
import type { Scenarios } from './scenarios.ts';
import { createVisionHandler } from './vision.ts';

/**
 * Answers a request: writes the response itself, or returns its JSON. Returns undefined for a bad
 * request.
 */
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

/** Returns the handlers of the requests that the page and the app send, by path. */
export function createApi(options: ApiOptions): ReadonlyMap<string, Handler> {
  const { home, assistants, broker, scenarios, feishuBot } = options;
  const replies = createReplies(options);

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

  /** Returns those paths that are in one of the folders. */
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
    ['/api/session/ask', replies.ask],
    ['/api/session/stop', replies.stop],
    ['/api/session/show', replies.show],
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

/** Returns the names of the skills that ship with the app. */
function builtinSkills(): readonly string[] {
  const folder = process.env.RAVK_BUNDLED_SKILL_DIR;
  return folder ? readdirSync(folder) : [];
}
