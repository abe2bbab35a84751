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

/** One start of the stand-in, as a test finds it in the home. */
export interface Launch {
  readonly token: string;
  readonly processId: number;
  readonly arguments: readonly string[];
  readonly folder: string;
  readonly environment: Readonly<Record<string, string | undefined>>;
}

/** For what the agent has made, and for what people have given it. */
export type LibraryFolder = 'outputs' | 'attachments';

export type Home = ReturnType<typeof openHome>;

export const LAUNCHES_FILE = 'standin-launches.jsonl';
export const SCENARIOS_FILE = 'standin-scenarios';

/** The files that the agent keeps between its runs, some of which the app reads. */
export function openHome(folder: string) {
  const sessions = join(folder, 'sessions');
  const sessionFile = (id: string) => join(sessions, id, 'session.json');
  const patch = join(folder, 'cordis.patch.yml');
  const feishuApp = join(folder, 'feishu-app-id');
  mkdirSync(sessions, { recursive: true, mode: 0o700 });

  return Object.freeze({
    /** What a test wants from now on, whatever the app's environment says. */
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

    /** The app looks up there in which folder the agent works. */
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

    /** A secret by its name, from ".credentials.yaml". */
    credential(name: string): string | undefined {
      const line = new RegExp(`^ *${name}: *(?:"(.+)"|'(.+)'|(\\S+))`, 'm');
      return line
        .exec(read(join(folder, '.credentials.yaml')))
        ?.slice(1)
        .find(Boolean);
    },

    /** Of the person's Feishu bot; its secret is kept by the app. Empty without one. */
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

    /** The last row of an id counts, so a changed one goes to the end and the others stay as they are. */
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

/** Only the stand-in writes these files, and always whole. */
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
