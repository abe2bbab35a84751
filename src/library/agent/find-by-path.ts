import { foldedName } from '../../common/file-names.ts';
import type { MyFileNode } from '../records.ts';

const PAGE_SIZE = 100;

export interface FindRequest {
  readonly query: string;
  readonly kind: MyFileNode['kind'];
  readonly offset: number;
}

interface FoundNode {
  readonly id: string;
  readonly path: string;
  readonly size: number | null;
  readonly sha256: string | null;
}

/** Returns one page of the files or folders whose path contains the query, sorted by path. */
export function findByPath(nodes: readonly MyFileNode[], { query, kind, offset }: FindRequest) {
  const wanted = foldedName(query);
  const pathOf = createPathLookup(nodes);
  const { compare } = new Intl.Collator();
  const order = (a: FoundNode, b: FoundNode) => compare(a.path, b.path) || compare(a.id, b.id);
  const end = offset + PAGE_SIZE;
  let count = 0;
  /** Only the files up to the requested page. Sorting all of them would block the app. */
  let first: FoundNode[] = [];
  let last: FoundNode | undefined;
  for (const node of nodes) {
    if (node.kind !== kind) continue;
    const path = pathOf(node);
    if (!foldedName(path).includes(wanted)) continue;
    count += 1;
    const found = { id: node.id, path, size: node.byteSize, sha256: node.sha256 };
    if (last && order(found, last) > 0) continue;
    first.push(found);
    if (first.length < 2 * end) continue;
    first = first.sort(order).slice(0, end);
    last = first.at(-1);
  }
  const truncated = count > end;
  return {
    found: first.sort(order).slice(offset, end),
    truncated,
    nextOffset: truncated ? end : null,
  };
}

/**
 * Returns a function that returns a node's path. If a parent folder is missing from the listing, or if
 * folders contain each other, the path starts below it.
 */
function createPathLookup(nodes: readonly MyFileNode[]): (node: MyFileNode) => string {
  const folders = new Map(
    nodes.filter(({ kind }) => kind === 'folder').map((folder) => [folder.id, folder]),
  );
  const paths = new Map<string, string>();

  function folderPath(id: string): string {
    const known = paths.get(id);
    if (known !== undefined) return known;
    const names: string[] = [];
    const seen = new Set<string>();
    for (let folder = folders.get(id); folder && !seen.has(folder.id); ) {
      seen.add(folder.id);
      names.unshift(folder.name);
      folder = folders.get(folder.parentId ?? '');
    }
    const path = names.join('/');
    paths.set(id, path);
    return path;
  }

  return ({ name, parentId, kind, id }) => {
    if (kind === 'folder') return folderPath(id);
    return parentId !== null && folders.has(parentId) ? `${folderPath(parentId)}/${name}` : name;
  };
}
