import { truncateFileName } from '../../common/file-names.ts';
import type { MyFileNode } from '../../library/records.ts';
import { compareCodeUnits } from '../archives/content-hash.ts';

/** A file of the cloud, and its place in the copy: relative, with "/". */
export interface CopyTarget {
  readonly node: MyFileNode;
  readonly path: string;
}

const MAX_SEGMENT_LENGTH = 120;

/** A name that every system can give to a file. */
export function segmentOf(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
  const safe = name.replace(/[\0-\x1f\x7f\\/:*?"<>|]/g, '_');
  const end = safe.search(/(?<![. ])[. ]+$/);
  const cut = end < 0 ? safe : safe.slice(0, end);
  return cut === '' ? '_' : truncateFileName(cut.slice(0, MAX_SEGMENT_LENGTH));
}

/** The files in a folder and all folders below it, in the same order and by the same names each time. */
export function filesUnder(nodes: readonly MyFileNode[], folderId: string): readonly CopyTarget[] {
  const children = Map.groupBy(nodes, ({ parentId }) => parentId);
  const entered = new Set<string>();

  function list(folder: string, prefix: string): readonly CopyTarget[] {
    if (entered.has(folder)) return [];
    entered.add(folder);
    const taken = new Set<string>();
    const inside = (children.get(folder) ?? []).toSorted((one, other) =>
      compareCodeUnits(one.name, other.name),
    );
    return inside.flatMap((node) => {
      const path = prefix + freeName(segmentOf(node.name), taken);
      return node.kind === 'folder' ? list(node.id, `${path}/`) : [{ node, path }];
    });
  }

  return list(folderId, '');
}

/** Names that differ in letter case alone are one file on most systems. */
function freeName(wanted: string, taken: Set<string>): string {
  let name = wanted;
  for (let number = 1; taken.has(name.toLowerCase()); number += 1) name = `${wanted} (${number})`;
  taken.add(name.toLowerCase());
  return name;
}
