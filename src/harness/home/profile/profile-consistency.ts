import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parse } from 'yaml';
import { describeError } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { isRecord, isText } from '../../../common/records.ts';
import { profileCordisPatchPath, profilePackageJsonPath, profilePackagesPath } from '../paths.ts';
import { type Manifest, readManifest } from './manifest.ts';
import { inspectStoreConsistency } from './package-store.ts';

/** Logs what is inconsistent in the profile. Changes nothing, and never rejects. */
export async function reportProfileConsistency(ravkHome: string, note: Log): Promise<void> {
  try {
    const [packages, store] = await Promise.all([
      inspectProfileConsistency(ravkHome),
      inspectStoreConsistency(ravkHome),
    ]);
    for (const finding of store === undefined ? packages : [...packages, store]) {
      note(`[desktop] profile inconsistency: ${finding}`);
    }
  } catch (error) {
    note(`[desktop] profile consistency inspection failed: ${describeError(error)}`);
  }
}

/**
 * Returns what is inconsistent. Empty if there is no manifest, because the expected packages are
 * then unknown.
 */
async function inspectProfileConsistency(ravkHome: string): Promise<readonly string[]> {
  const profile = await readManifest(profilePackageJsonPath(ravkHome));
  if (!profile) return [];
  const packages = profilePackagesPath(ravkHome);
  const missingOf = async (names: readonly string[]) => {
    const missing: string[] = [];
    for (const name of names) if (!(await readPackage(packages, name))) missing.push(name);
    return missing;
  };
  const declared = profile.bundles.filter((name) => profile.dependencies.has(name));
  const inserted = patchLayerInsertedPackages(
    await readFile(profileCordisPatchPath(ravkHome), 'utf8').catch(() => ''),
  );
  return [
    ...(await missingOf(declared)).map((name) => `bundle ${name} is declared but not installed`),
    ...(await undeclaredBundles(packages, profile)).map(
      (name) => `${name} is installed but declared nowhere in the profile manifest`,
    ),
    ...(await missingOf(inserted)).map(
      (name) => `the patch layer inserts ${name}, which is not installed`,
    ),
  ];
}

function readPackage(packages: string, name: string): Promise<Manifest | undefined> {
  return readManifest(join(packages, name, 'package.json'));
}

/**
 * Returns installed plugins that neither the profile nor one of its direct dependencies requires.
 */
async function undeclaredBundles(packages: string, profile: Manifest): Promise<readonly string[]> {
  const declared = new Set([...profile.dependencies.keys(), ...profile.bundles]);
  const reached = new Set<string>();
  for (const name of profile.dependencies.keys()) {
    const manifest = await readPackage(packages, name);
    for (const dependency of manifest?.dependencies.keys() ?? []) reached.add(dependency);
  }
  const entries = await readdir(packages, { withFileTypes: true }).catch(() => []);
  const unknown = entries
    .filter((entry) => entry.isDirectory() && !/^[.@]/.test(entry.name))
    .map(({ name }) => name)
    .filter((name) => !declared.has(name) && !reached.has(name));
  const bundles: string[] = [];
  for (const name of unknown) {
    if ((await readPackage(packages, name))?.isBundle) bundles.push(name);
  }
  return bundles;
}

/** Skips rows that only configure a plugin, because they need no package. */
function patchLayerInsertedPackages(text: string): readonly string[] {
  let rows: unknown;
  try {
    rows = parse(text, { logLevel: 'error' });
  } catch {
    return [];
  }
  return (Array.isArray(rows) ? rows : [])
    .flatMap((row) => (isRecord(row) && Array.isArray(row.insert) ? row.insert : []))
    .map((insert) => (isRecord(insert) ? insert.name : undefined))
    .filter(isText);
}
