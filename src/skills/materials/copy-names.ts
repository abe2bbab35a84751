import {
  isRepositoryFile,
  numberFileName,
  replaceDirectionCharacters,
  shortenFileName,
  truncateFileName,
} from '../../common/file-names.ts';
import type { MyFileNode } from '../../library/records.ts';
import { compareCodeUnits } from '../archives/content-hash.ts';

/** A cloud file, and its path in the copy with "/" between folders. */
export interface CopyTarget {
  readonly node: MyFileNode;
  readonly path: string;
}

const MAX_SEGMENT_LENGTH = 120;

/** Replaces or removes the characters in a cloud file's name that an operating system forbids. */
export function segmentOf(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are forbidden too.
  const allowed = name.replace(/[\0-\x1f\x7f\\/:*?"<>|]/g, '_');
  const safe = withoutEndingDots(replaceDirectionCharacters(allowed));
  return withoutEndingDots(truncateFileName(shortenFileName(safe, MAX_SEGMENT_LENGTH))) || '_';
}

/** Windows drops dots and spaces at the end of a name. */
function withoutEndingDots(name: string): string {
  const end = name.search(/(?<![. ])[. ]+$/);
  return end < 0 ? name : name.slice(0, end);
}

/**
 * Lists all files below a folder, except for those of repositories. The order and the names are the
 * same each time.
 */
export function filesUnder(nodes: readonly MyFileNode[], folderId: string): readonly CopyTarget[] {
  const children = Map.groupBy(nodes, ({ parentId }) => parentId);
  const visited = new Set<string>();

  function list(folder: string, prefix: string): readonly CopyTarget[] {
    if (visited.has(folder)) return [];
    visited.add(folder);
    const taken = new Set<string>();
    const inside = (children.get(folder) ?? []).toSorted((one, other) =>
      compareCodeUnits(one.name, other.name),
    );
    return inside.flatMap((node) => {
      const path = prefix + freeName(segmentOf(node.name), taken);
      return node.kind === 'folder' ? list(node.id, `${path}/`) : [{ node, path }];
    });
  }

  return list(folderId, '').filter(({ path }) => !isRepositoryFile(path));
}

/** Most file systems treat names that differ only in letter case as one. */
function freeName(wanted: string, taken: Set<string>): string {
  let name = wanted;
  for (let number = 1; taken.has(name.toLowerCase()); number += 1) {
    name = numberFileName(wanted, number, MAX_SEGMENT_LENGTH);
  }
  taken.add(name.toLowerCase());
  return name;
}
