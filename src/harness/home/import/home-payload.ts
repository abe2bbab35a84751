import { chmod, mkdir, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { writeFileDurably } from '../../../common/atomic-files.ts';
import { describeError } from '../../../common/errors.ts';
import { exists, isWithin, readForChange } from '../../../common/files.ts';
import { cloneFile } from '../copy-file.ts';
import { type CopyPlan, copyTree, type TreeCopy } from '../copy-tree.ts';
import { profileCordisPatchPath, profilePackagesPath, webProfilePath } from '../paths.ts';
import { type ProviderFile, providerFiles } from '../providers/provider-files.ts';
import { pruneProviderText } from '../providers/provider-text.ts';
import { type FollowOptions, planFollowingLinks } from './plan-following-links.ts';
import { communityPlugins } from './web-home.ts';

/** One file or folder of a home, with all its contents. */
export interface HomePart {
  readonly path: string;
  readonly plan: CopyPlan;
}

// These paths are relative to a home.
const PROFILE = webProfilePath('');
const PACKAGES = profilePackagesPath('');
const CREDENTIALS = '.credentials.yaml';
const WORKSPACE_FILE = join(PROFILE, 'pnpm-workspace.yaml');

/** Everything that the user has created, and the files from which the profile is installed. */
const PAYLOAD: readonly string[] = [
  'settings.yaml',
  CREDENTIALS,
  'sessions',
  'storages',
  '.agent-presets',
  'skills',
  'attachments',
  'plugins',
  join(PROFILE, 'package.json'),
  profileCordisPatchPath(''),
  join(PROFILE, '.npmrc'),
  WORKSPACE_FILE,
];

const DEFAULT_WORKSPACE_FILE = `packages:
  - .

nodeLinker: hoisted
autoInstallPeers: false
`;

/** Plans the copy of everything that the user would miss in another home. */
export async function planHomePayload(
  home: string,
  options: FollowOptions,
): Promise<readonly HomePart[]> {
  return planParts(home, [...PAYLOAD, ...(await pluginPaths(home))], options);
}

/** Skips paths that do not exist. */
export async function planParts(
  home: string,
  paths: readonly string[],
  options: FollowOptions,
): Promise<readonly HomePart[]> {
  const parts: HomePart[] = [];
  for (const path of paths) {
    // If this is unknown, the plan reports the reason.
    if (!(await exists(join(home, path)).catch(() => true))) continue;
    parts.push({ path, plan: await planFollowingLinks(home, path, options) });
  }
  return parts;
}

/**
 * Returns the paths of installed plugins. Their names come from a file, so the paths are checked.
 */
async function pluginPaths(home: string): Promise<readonly string[]> {
  return (await communityPlugins(home)).map(({ name, external }) => {
    // The harness installs plugins from the registry again.
    const path = external ? join(PACKAGES, name) : join(PACKAGES, name, 'package.json');
    if (isWithin(profilePackagesPath(home), join(home, path))) return path;
    throw new Error('copy destination escaped the desktop home');
  });
}

/** Copies parts of one home into another that is being created. */
export async function copyParts(
  parts: readonly HomePart[],
  {
    onProgress,
    ...copy
  }: Pick<TreeCopy, 'home' | 'target' | 'signal' | 'onUnreadable'> & {
    /** Called with each path before it is copied. */
    readonly onProgress?: (path: string) => void;
  },
): Promise<void> {
  for (const { path, plan } of parts) {
    onProgress?.(path);
    await mkdir(dirname(join(copy.target, path)), { recursive: true, mode: 0o700 });
    await copyTree({ ...copy, plan, copyFile: cloneFile, platform: process.platform });
  }
}

/** Turns a copied payload into a home of the app. Removes all model providers but the gateway. */
export async function adaptPayload(
  home: string,
  onProgress: (line: string) => void,
): Promise<void> {
  if (await exists(join(home, CREDENTIALS))) await chmod(join(home, CREDENTIALS), 0o600);
  if (!(await exists(join(home, WORKSPACE_FILE)))) {
    await mkdir(join(home, PROFILE), { recursive: true });
    await writeFile(join(home, WORKSPACE_FILE), DEFAULT_WORKSPACE_FILE);
  }
  for (const file of providerFiles('web')) {
    try {
      await dropNonGatewayProviders(home, file, onProgress);
    } catch (error) {
      // A failure here is no reason to lose the user's settings, and each launch tries again.
      onProgress(`${file.document}: imported with all its providers: ${describeError(error)}`);
    }
  }
}

async function dropNonGatewayProviders(
  home: string,
  { document, kind }: ProviderFile,
  onProgress: (line: string) => void,
): Promise<void> {
  const file = join(home, document);
  const text = await readForChange(file);
  if (text === undefined) return;
  const pruned = pruneProviderText(kind, text);
  if (typeof pruned === 'string') return;
  await writeFileDurably(file, pruned.text, (await stat(file)).mode & 0o777);
  const models = pruned.removedGatewayModels ? ['zavro-gateway models'] : [];
  onProgress(`${document}: not imported: ${[...pruned.removedProviders, ...models].join(', ')}`);
}
