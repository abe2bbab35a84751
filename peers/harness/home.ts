import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { join, sep } from 'node:path';
import type { Language } from '../../src/common/language.ts';
import { type Session, type ThemePreference, WORKSPACE_ID } from './page/protocol.ts';

export interface Preferences {
  readonly locale: Language;
  readonly theme: ThemePreference;
}

/** A recorded start of the stand-in, for tests. */
export interface Launch {
  readonly token: string;
  readonly processId: number;
  readonly arguments: readonly string[];
  readonly folder: string;
  readonly environment: Readonly<Record<string, string | undefined>>;
}

/**
 * "outputs" holds the files that the agent has made, "attachments" those that the user has given
 * it.
 */
export type LibraryFolder = 'outputs' | 'attachments';

export type Home = ReturnType<typeof openHome>;

export const LAUNCHES_FILE = 'standin-launches.jsonl';
export const SCENARIOS_FILE = 'standin-scenarios';

/** Opens the folder in which the agent keeps its data. The app reads some of the files, too. */
export function openHome(folder: string) {
  const sessions = join(folder, 'sessions');
  const sessionFile = (id: string) => join(sessions, id, 'session.json');
  const patch = join(folder, 'cordis.patch.yml');
  const feishuApp = join(folder, 'feishu-app-id');
  mkdirSync(sessions, { recursive: true, mode: 0o700 });

  return Object.freeze({
    /** Returns the scenarios that a test has set for this home. */
    scenarios: () => read(join(folder, SCENARIOS_FILE)),
    recordLaunch(token: string): void {
      const launch: Launch = {
        token,
        processId: process.pid,
        arguments: process.argv,
        folder: process.cwd(),
        environment: process.env,
      };
      const line = `${JSON.stringify(launch)}\n`;
      appendFileSync(join(folder, LAUNCHES_FILE), line, { mode: 0o600 });
    },

    /** Saves the agent's working folder where the app looks it up. */
    registerWorkspace(path: string): void {
      mkdirSync(join(folder, 'storages'), { recursive: true });
      const registry = join(folder, 'storages', 'workspace.json');
      const { tables } = JSON.parse(read(registry) || '{}');
      const workspaces = { ...tables?.workspaces, [WORKSPACE_ID]: { path } };
      const changed = { unit: { name: 'workspace' }, tables: { ...tables, workspaces } };
      replace(registry, JSON.stringify(changed));
    },

    keeps: (path: unknown, folders: readonly LibraryFolder[]) =>
      folders.some((name) => String(path).startsWith(join(folder, name) + sep)),

    /** Returns the secret with this name from ".credentials.yaml". */
    credential(name: string): string | undefined {
      const line = new RegExp(`^ *${name}: *(?:"(.+)"|'(.+)'|(\\S+))`, 'm');
      return line
        .exec(read(join(folder, '.credentials.yaml')))
        ?.slice(1)
        .find(Boolean);
    },

    /** Returns an empty string if there is no bot. The app keeps the bot's secret. */
    feishuAppId: () => read(feishuApp),
    saveFeishuAppId: (id: string) => replace(feishuApp, id),

    preferences(): Preferences {
      const rows = read(patch).matchAll(/^- id: (\S+)\s+config:[\s{]+preference: (\w+)/gm);
      const values = new Map([...rows].map(([, id, preference]) => [id, preference]));
      const theme = values.get('ui-theme');
      return {
        locale: values.get('locale') === 'en' ? 'en' : 'zh',
        theme: theme === 'light' || theme === 'dark' ? theme : 'system',
      };
    },

    /**
     * Appends the changed row, because the last row of an id wins. All other rows stay as they are.
     */
    savePreference(id: string, preference: string): void {
      const own = new RegExp(`^- id: ${id}\\n {2}config: \\{ preference: \\w+ \\}\\n`, 'gm');
      const others = read(patch)
        .replace(own, '')
        .replace(/^\[\]\s*$/m, '');
      const gap = others === '' || others.endsWith('\n') ? '' : '\n';
      replace(patch, `${others}${gap}- id: ${id}\n  config: { preference: ${preference} }\n`);
    },

    sessions(): readonly Session[] {
      return readdirSync(sessions)
        .map((id) => read(sessionFile(id)))
        .filter((text) => text !== '')
        .map(parseSession)
        .sort((one, other) => other.changed - one.changed);
    },
    session(id: string): Session | undefined {
      const text = /^[\w-]+$/.test(id) ? read(sessionFile(id)) : '';
      return text === '' ? undefined : parseSession(text);
    },
    saveSession(session: Session): void {
      mkdirSync(join(sessions, session.id), { recursive: true });
      replace(sessionFile(session.id), JSON.stringify(session));
    },
  });
}

/** Needs no checks: only the stand-in writes these files, and replaces them whole. */
function parseSession(text: string): Session {
  return JSON.parse(text);
}

function read(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

function replace(path: string, text: string): void {
  const temporary = `${path}.${randomUUID()}.tmp`;
  writeFileSync(temporary, text, { mode: 0o600 });
  renameSync(temporary, path);
}
