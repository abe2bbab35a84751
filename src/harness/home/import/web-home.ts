import { readdir, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRecord, isText } from '../../../common/records.ts';
import { profilePackageJsonPath } from '../paths.ts';
import { readManifest } from '../profile/manifest.ts';

/** What the home of the harness's web version holds, as far as a person is told before an import. */
export interface WebHomePreview {
  readonly sessionCount: number;
  readonly workspaceCount: number;
  readonly presetCount: number;
  /** The names of the community plugins. */
  readonly plugins: readonly string[];
  readonly hasCredentials: boolean;
}

/** A plugin that a person has added to the harness's own. */
export interface CommunityPlugin {
  readonly name: string;
  /** It came from a folder, a link or a repository, and not from the registry. */
  readonly external: boolean;
}

/** The harness's own packages. */
const CORE_BUNDLES: readonly string[] = ['@kestrova-ai/ravk-base', '@kestrova-ai/ravk-web-app'];

/** The harness keeps its home there when it runs outside the app. */
export function defaultWebHome(): string {
  return join(homedir(), '.ravk');
}

export async function looksLikeHome(path: string): Promise<boolean> {
  const [settings, sessions, profile] = await Promise.all([
    fileOrFolder(join(path, 'settings.yaml')),
    fileOrFolder(join(path, 'sessions')),
    fileOrFolder(profilePackageJsonPath(path)),
  ]);
  return settings === 'file' || sessions === 'folder' || profile === 'file';
}

/** What cannot be read is not counted. */
export async function previewWebHome(path: string): Promise<WebHomePreview> {
  const sessions = (await visibleEntries(join(path, 'sessions'))).filter((entry) =>
    entry.isDirectory(),
  );
  const credentials = await readFile(join(path, '.credentials.yaml'), 'utf8').catch(() => '');
  return {
    sessionCount: sessions.length,
    workspaceCount: await countWorkspaces(join(path, 'storages', 'workspace.json')),
    presetCount: (await visibleEntries(join(path, '.agent-presets'))).length,
    plugins: (await communityPlugins(path)).map(({ name }) => name),
    hasCredentials: credentials.trim() !== '',
  };
}

/** In the order of their names. */
export async function communityPlugins(home: string): Promise<readonly CommunityPlugin[]> {
  const { dependencies, bundles } = (await readManifest(profilePackageJsonPath(home))) ?? {};
  const names = new Set([...(dependencies?.keys() ?? []), ...(bundles ?? [])]);
  return [...names]
    .filter((name) => !CORE_BUNDLES.includes(name))
    .sort()
    .map((name) => {
      const specification = dependencies?.get(name);
      const source = isText(specification) ? specification : `${name}@0.0.0`;
      return { name, external: /[:/]|^\./.test(source) };
    });
}

/** What stands there, at the end of any links. */
export async function fileOrFolder(path: string): Promise<'file' | 'folder' | undefined> {
  const details = await stat(path).catch(() => undefined);
  if (details?.isDirectory()) return 'folder';
  return details?.isFile() ? 'file' : undefined;
}

async function visibleEntries(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter(({ name }) => !name.startsWith('.'));
}

async function countWorkspaces(registry: string): Promise<number> {
  try {
    return countWorkspaceValue(JSON.parse(await readFile(registry, 'utf8')));
  } catch {
    return 0;
  }
}

/** Earlier versions of the harness kept its workspaces in other forms than today's table. */
export function countWorkspaceValue(value: unknown): number {
  if (Array.isArray(value)) return value.length;
  if (!isRecord(value)) return 0;
  if (isRecord(value.tables)) return countWorkspaceValue(value.tables.workspaces);
  const list = [value.items, value.workspaces, value.entries].find(Array.isArray);
  if (list) return list.length;
  const members = Object.values(value);
  const isWorkspace = (member: unknown) =>
    isRecord(member) && (isText(member.path) || isText(member.workspaceId));
  if (members.some(isWorkspace)) {
    return members.filter((member) => typeof member === 'object' && member !== null).length;
  }
  return Object.keys(value).filter((name) => !name.startsWith('_') && name !== 'version').length;
}
