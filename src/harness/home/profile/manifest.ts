import { readFile } from 'node:fs/promises';
import { isRecord, isText, parseJsonObject } from '../../../common/records.ts';

/** The parts of a package.json that the app reads. */
export interface Manifest {
  /** Versions or addresses by package name. */
  readonly dependencies: ReadonlyMap<string, unknown>;
  /** The plugins that the profile turns on. */
  readonly bundles: readonly string[];
  /** True if the package itself is such a plugin. */
  readonly isBundle: boolean;
}

/** Returns undefined if the package does not exist or cannot be read. */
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
