import { readFile } from 'node:fs/promises';
import { isRecord, isText, parseJsonObject } from '../../../common/records.ts';

/** What the app reads of a package.json. */
export interface Manifest {
  /** Where each dependency comes from: a version, or a place. */
  readonly dependencies: ReadonlyMap<string, unknown>;
  /** The plugins that a profile turns on. */
  readonly bundles: readonly string[];
  /** It is such a plugin itself. */
  readonly isBundle: boolean;
}

/** Nothing when there is no such package, or none that can be read. */
export async function readManifest(path: string): Promise<Manifest | undefined> {
  const manifest = parseJsonObject(await readFile(path, 'utf8').catch(() => ''));
  if (!manifest) return undefined;
  const ravk = isRecord(manifest.ravk) ? manifest.ravk : {};
  const bundles = isRecord(ravk.profile) ? ravk.profile.bundles : undefined;
  return {
    dependencies: new Map(
      Object.entries(isRecord(manifest.dependencies) ? manifest.dependencies : {}),
    ),
    bundles: Array.isArray(bundles) ? bundles.filter(isText) : [],
    isBundle: isRecord(ravk.bundle) && ravk.bundle.patch !== undefined,
  };
}
