import { discardBody } from '../../common/discard-body.ts';
import { parseJsonObject } from '../../common/records.ts';
import { createHarnessApi, type HarnessAccess } from '../../harness/index.ts';
import { isNormalizedPath } from './paths.ts';

/**
 * Returns those paths that the harness lists, except for paths that are not normalized. Rejects if the
 * harness does not respond as expected.
 */
export type LibraryIndex = (paths: readonly string[]) => Promise<ReadonlySet<string>>;

const TIMEOUT_MS = 30_000;

/** Files in the list "indexed" may be opened and read, those in "trashable" also deleted. */
export function createHarnessLibraryIndex(
  harness: HarnessAccess,
  list: 'indexed' | 'trashable' = 'indexed',
): LibraryIndex {
  const post = createHarnessApi({ ...harness, timeoutMs: TIMEOUT_MS });
  const route = `/api/desktop-library.${list}`;

  return async (paths) => {
    const requested = new Set(paths.filter(isNormalizedPath));
    if (requested.size === 0) return requested;
    const response = await post(route, { paths: [...requested] });
    if (!response.ok) {
      discardBody(response);
      throw new Error(`Harness ${route} answered HTTP ${response.status}`);
    }
    const listed = parseJsonObject(await response.text())?.paths;
    if (!Array.isArray(listed)) throw new Error(`Harness ${route} answered an unexpected shape`);
    return requested.intersection(new Set(listed));
  };
}
