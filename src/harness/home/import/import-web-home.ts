import { mkdir, realpath } from 'node:fs/promises';
import { dirname, resolve, sep } from 'node:path';
import {
  type DiskSpace,
  FREE_SPACE_MARGIN_BYTES,
  freeBytesAt,
} from '../../../common/disk-space.ts';
import { describeError } from '../../../common/errors.ts';
import { removeTree, removeTreeIfPossible } from '../../../common/files.ts';
import type { CopyPlan } from '../copy-tree.ts';
import { flushTree } from '../flush-tree.ts';
import { locateHome } from '../locate-home.ts';
import { OWN_SETTINGS } from '../paths.ts';
import { stagingPathOf, swapHome } from '../swap-home.ts';
import {
  adaptPayload,
  copyParts,
  type HomePart,
  planHomePayload,
  planParts,
} from './home-payload.ts';
import { desktopHomeIsUnused, isSameFolder, writeDecision } from './import-decision.ts';
import { defaultWebHome, looksLikeHome } from './web-home.ts';

export interface WebHomeImportOptions {
  /** The web home, which is only read. */
  readonly source: string;
  /** The desktop home. */
  readonly dest: string;
  /** Called with lines for the user and the log. */
  readonly onProgress?: (line: string) => void;
  /** Aborts the copy, and the import rejects. */
  readonly signal?: AbortSignal;
  readonly freeBytes?: (path: string) => Promise<number>;
}

export type WebHomeImport =
  /** `leftOut` contains the paths in the web home that could not be read. */
  | { readonly outcome: 'imported'; readonly leftOut: readonly string[] }
  /** The disk lacks space for the copy and for its backup, which the next launch needs. */
  | ({ readonly outcome: 'no-room' } & DiskSpace);

/**
 * Replaces the unused desktop home by a copy of the web home. If this rejects, the message is for
 * the user, and both homes are unchanged.
 */
export async function importWebHome(options: WebHomeImportOptions): Promise<WebHomeImport> {
  const { onProgress = () => {}, signal = new AbortController().signal } = options;
  const source = resolve(options.source);
  const dest = resolve(options.dest);
  if (await isSameFolder(source, dest)) {
    throw new Error('web home and desktop home must be different directories');
  }
  if (!(await looksLikeHome(source))) throw new Error('source is not a Harness home');
  if (!(await desktopHomeIsUnused(dest))) throw new Error('desktop home already has user data');

  const homePath = await locateHome(dest);
  const staging = stagingPathOf(homePath);
  await removeTree(staging);
  try {
    await mkdir(staging, { recursive: true, mode: 0o700 });
    const leftOut: string[] = [];
    const onSkipped = (path: string, reason: string) =>
      onProgress(`${path}: not imported: ${reason}`);
    const onUnreadable = (path: string, error: unknown) => {
      leftOut.push(path);
      onSkipped(path, describeError(error));
    };
    const ancestors = [await realpath(source), await realpath(staging)];
    const payload = await planHomePayload(source, { ancestors, onSkipped, onUnreadable, signal });
    const space = await determineSpace(payload, dirname(homePath), options.freeBytes);
    if (space.availableBytes < space.requiredBytes) return { outcome: 'no-room', ...space };

    const copy = { target: staging, signal };
    await copyParts(payload, { ...copy, home: source, onProgress, onUnreadable });
    await adaptPayload(staging, onProgress);
    const settings = await planOwnSettings(dest);
    await copyParts(settings, { ...copy, home: dest });
    await flushTree(staging, combinePlans([...payload, ...settings]), {
      platform: process.platform,
      signal,
    });
    // Write this before the swap, because nothing may fail after it.
    await writeDecision(staging, 'imported', source);
    await swapHome(homePath, onProgress);
    onProgress('imported');
    return { outcome: 'imported', leftOut };
  } finally {
    await removeTree(staging).catch(() => undefined);
  }
}

/** Saves that the user starts without an import. Deletes what an interrupted import has copied. */
export async function writeSkipDecision(home: string, source = defaultWebHome()): Promise<void> {
  await mkdir(home, { recursive: true });
  await removeTreeIfPossible(stagingPathOf(await locateHome(home)));
  await writeDecision(home, 'skipped', source);
}

/** Includes space for the backup that the next start makes of the copy. */
async function determineSpace(
  payload: readonly HomePart[],
  folder: string,
  freeBytes = freeBytesAt,
): Promise<DiskSpace> {
  const { files } = combinePlans(payload);
  const backedUp = files.filter(({ path }) => !path.split(sep).includes('node_modules'));
  const bytes = [...files, ...backedUp].reduce((sum, { size }) => sum + size, 0);
  return {
    requiredBytes: bytes + FREE_SPACE_MARGIN_BYTES,
    availableBytes: await freeBytes(folder),
  };
}

/**
 * Plans the copy of the app's own settings. Without them, the agent could open websites that the
 * user has blocked.
 */
function planOwnSettings(home: string): Promise<readonly HomePart[]> {
  return planParts(home, OWN_SETTINGS, {
    ancestors: [],
    onSkipped: () => {},
    onUnreadable(_, error) {
      throw error;
    },
  });
}

function combinePlans(parts: readonly HomePart[]): Pick<CopyPlan, 'files' | 'folders'> {
  return {
    files: parts.flatMap(({ plan }) => plan.files),
    folders: parts.flatMap(({ plan }) => plan.folders),
  };
}
