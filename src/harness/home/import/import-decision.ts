import { readdir, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { readJsonObject, writeFileDurably } from '../../../common/atomic-files.ts';
import { errorCode } from '../../../common/errors.ts';
import { exists } from '../../../common/files.ts';
import { communityPlugins, defaultWebHome, fileOrFolder, looksLikeHome } from './web-home.ts';

export const WEB_IMPORT_DECISION_FILE = '.web-import-decision.json';

const DECISIONS = ['imported', 'skipped'] as const;
export type WebImportDecision = (typeof DECISIONS)[number];

/**
 * Returns whether to ask the user about an import. They are asked once, and only if the desktop
 * home is unused.
 */
export async function shouldOfferWebHomeImport(
  desktopHome: string,
  webHome = defaultWebHome(),
): Promise<boolean> {
  if (await isSameFolder(desktopHome, webHome)) return false;
  return (await desktopHomeIsUnused(desktopHome)) && (await looksLikeHome(webHome));
}

/**
 * Returns true if the home contains no work of a user. Files that the app and the harness create by
 * themselves do not count.
 */
export async function desktopHomeIsUnused(home: string): Promise<boolean> {
  // The home is a link to a disk that is not connected, so its contents are unknown.
  if ((await exists(home)) && !(await fileOrFolder(home))) return false;
  const { decision } = readJsonObject(join(home, WEB_IMPORT_DECISION_FILE)) ?? {};
  if (DECISIONS.some((known) => known === decision)) return false;
  for (const file of ['settings.yaml', '.credentials.yaml']) {
    if (await exists(join(home, file)).catch(() => true)) return false;
  }
  return !(await hasSessions(home)) && (await communityPlugins(home)).length === 0;
}

export function writeDecision(
  home: string,
  decision: WebImportDecision,
  source: string,
): Promise<void> {
  const record = { decision, source: resolve(source), at: new Date().toISOString() };
  return writeFileDurably(join(home, WEB_IMPORT_DECISION_FILE), `${JSON.stringify(record)}\n`);
}

/** Returns true also if one of them is a link to the other. */
export async function isSameFolder(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map((path) => realpath(path).catch(() => resolve(path))),
  );
  return first === second;
}

/** Returns true if the folder cannot be read, because it may contain sessions. */
async function hasSessions(home: string): Promise<boolean> {
  try {
    const names = await readdir(join(home, 'sessions'));
    return names.some((name) => !name.startsWith('.'));
  } catch (error) {
    return errorCode(error) !== 'ENOENT';
  }
}
