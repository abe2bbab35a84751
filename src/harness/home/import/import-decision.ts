import { readdir, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { readJsonObject, writeFileDurably } from '../../../common/atomic-files.ts';
import { errorCode } from '../../../common/errors.ts';
import { exists } from '../../../common/files.ts';
import { communityPlugins, defaultWebHome, fileOrFolder, looksLikeHome } from './web-home.ts';

export const WEB_IMPORT_DECISION_FILE = '.web-import-decision.json';

const DECISIONS = ['imported', 'skipped'] as const;
export type WebImportDecision = (typeof DECISIONS)[number];

/** Only a home that nobody has worked in takes data in, and the question is asked once. */
export async function shouldOfferWebHomeImport(
  desktopHome: string,
  webHome = defaultWebHome(),
): Promise<boolean> {
  if (await isSameFolder(desktopHome, webHome)) return false;
  return (await desktopHomeIsUnused(desktopHome)) && (await looksLikeHome(webHome));
}

/** What the app and the harness write by themselves makes no home used. */
export async function desktopHomeIsUnused(home: string): Promise<boolean> {
  // A link to a disk that is not there now: nobody can tell what it holds.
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

/** Also when one of them is a link to the other. */
export async function isSameFolder(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map((path) => realpath(path).catch(() => resolve(path))),
  );
  return first === second;
}

/** A folder that cannot be read may hold some. */
async function hasSessions(home: string): Promise<boolean> {
  try {
    const names = await readdir(join(home, 'sessions'));
    return names.some((name) => !name.startsWith('.'));
  } catch (error) {
    return errorCode(error) !== 'ENOENT';
  }
}
