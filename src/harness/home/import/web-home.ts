import { readdir, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRecord, isText } from '../../../common/records.ts';
import { profilePackageJsonPath } from '../paths.ts';
import { readManifest } from '../profile/manifest.ts';

/** A summary of a home of the harness's web version, which the user sees before an import. */
export interface WebHomePreview {
  readonly sessionCount: number;
  readonly workspaceCount: number;
  readonly presetCount: number;
  /** Names of the community plugins. */
  readonly plugins: readonly string[];
  readonly hasCredentials: boolean;
}

/** A plugin that the user has added to those of the harness. */
export interface CommunityPlugin {
  readonly name: string;
  /** True if it came from a folder, a link or a repository, and not from the registry. */
  readonly external: boolean;
}

/** The harness's own packages. */
const CORE_BUNDLES: readonly string[] = ['@kestrova-ai/ravk-base', '@kestrova-ai/ravk-web-app'];

/** Returns the home that the harness uses outside this app. */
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

/** Skips everything that cannot be read. */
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

/** Returns the plugins in the order of their names. */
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

/** Follows links. Returns undefined if there is neither a file nor a folder. */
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

/** Counts the workspaces in today's format and in those of earlier harness versions. */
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
