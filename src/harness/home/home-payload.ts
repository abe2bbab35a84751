import { chmod, mkdir, realpath, stat, writeFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { atomicText } from '../../common/atomic.ts';
import { describeError } from '../../common/errors.ts';
import { exists, isWithin, readForChange } from '../../common/files.ts';
import { copyFollowingLinks } from './follow-copy.ts';
import { profileCordisPatchPath, profilePackagesPath, webProfilePath } from './paths.ts';
import { type ProviderFileKind, pruneProviderText } from './provider-text.ts';
import { communityPlugins, kindOf } from './web-home.ts';

export interface PayloadCopy {
  /** The home that is copied. */
  readonly source: string;
  /** The home that is being made. */
  readonly staging: string;
  /** Takes one line for the person and the log. */
  readonly onProgress: (line: string) => void;
  readonly signal?: AbortSignal | undefined;
}

// Paths are those within a home.
const PROFILE = webProfilePath('');
const PACKAGES = profilePackagesPath('');
const SETTINGS = 'settings.yaml';
const CREDENTIALS = '.credentials.yaml';
const WORKSPACE_FILE = join(PROFILE, 'pnpm-workspace.yaml');

/** What a person has made, and what the profile is installed from. */
const PAYLOAD: readonly string[] = [
  SETTINGS,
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

const PROVIDER_FILES: Readonly<Record<string, ProviderFileKind>> = {
  [SETTINGS]: 'legacy-settings',
  [profileCordisPatchPath('')]: 'profile-patch',
};

/** Copies all that a person would miss, but none of the providers that the app does not offer. */
export async function copyHomePayload(copy: PayloadCopy): Promise<void> {
  const { source, staging } = copy;
  for (const path of PAYLOAD) await copyIfPresent(copy, path);
  if (await exists(join(staging, CREDENTIALS))) await chmod(join(staging, CREDENTIALS), 0o600);
  if (!(await exists(join(staging, WORKSPACE_FILE)))) {
    await mkdir(join(staging, PROFILE), { recursive: true });
    await writeFile(join(staging, WORKSPACE_FILE), DEFAULT_WORKSPACE_FILE);
  }
  for (const { name, external } of await communityPlugins(source)) {
    // The harness installs the others again.
    const path = external ? join(PACKAGES, name) : join(PACKAGES, name, 'package.json');
    await copyIfPresent(copy, path, PACKAGES);
  }
  for (const [path, kind] of Object.entries(PROVIDER_FILES)) {
    await dropNonGatewayProviders(copy, path, kind);
  }
}

/** The name of a plugin is whatever a file says, and may lead anywhere. */
async function copyIfPresent(copy: PayloadCopy, path: string, boundary = ''): Promise<void> {
  const { source, staging, onProgress, signal } = copy;
  const origin = join(source, path);
  const destination = join(staging, path);
  if (!(await kindOf(origin))) return;
  if (!isWithin(join(staging, boundary), destination)) {
    throw new Error('copy destination escaped the desktop home');
  }
  await mkdir(dirname(destination), { recursive: true });
  onProgress(path);
  const around = [await realpath(source), await realpath(staging)];
  await copyFollowingLinks(origin, destination, around, {
    signal,
    onSkipped: (skipped, reason) =>
      onProgress(`${relative(source, skipped)}: not imported: ${reason}`),
  });
}

async function dropNonGatewayProviders(
  { staging, onProgress }: PayloadCopy,
  path: string,
  kind: ProviderFileKind,
): Promise<void> {
  const file = join(staging, path);
  try {
    const text = await readForChange(file);
    if (text === undefined) return;
    const pruned = pruneProviderText(kind, text);
    if (typeof pruned === 'string') return;
    atomicText(file, pruned.text, (await stat(file)).mode & 0o777);
    const models = pruned.removedGatewayModels ? ['zavro-gateway models'] : [];
    onProgress(`${path}: not imported: ${[...pruned.removedProviders, ...models].join(', ')}`);
  } catch (error) {
    // No reason to do without the person's settings, and each launch tries again.
    onProgress(`${path}: imported with all its providers: ${describeError(error)}`);
  }
}
