import { parseJsonObject } from '../../common/records.ts';
import { createHarnessApi, type HarnessAccess } from '../../harness/index.ts';
import { isNormalizedPath } from './paths.ts';

/**
 * Answers those of the paths that the harness lists; one in another than its plain form is none of
 * them. Rejects when the harness gives no usable answer.
 */
export type LibraryIndex = (paths: readonly string[]) => Promise<ReadonlySet<string>>;

const TIMEOUT_MS = 30_000;

/** "indexed" may be opened and read, "trashable" also deleted. */
export function createHarnessLibraryIndex(
  harness: HarnessAccess,
  list: 'indexed' | 'trashable' = 'indexed',
): LibraryIndex {
  const post = createHarnessApi({ ...harness, timeoutMs: TIMEOUT_MS });
  const route = `/api/desktop-library.${list}`;

  return async (paths) => {
    const asked = new Set(paths.filter(isNormalizedPath));
    if (asked.size === 0) return asked;
    const answer = await post(route, { paths: [...asked] });
    if (!answer.ok) {
      await answer.body?.cancel().catch(() => {});
      throw new Error(`Harness ${route} answered HTTP ${answer.status}`);
    }
    const listed = parseJsonObject(await answer.text())?.paths;
    if (!Array.isArray(listed)) throw new Error(`Harness ${route} answered an unexpected shape`);
    return asked.intersection(new Set(listed));
  };
}
