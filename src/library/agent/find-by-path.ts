import { foldedName } from '../../common/file-names.ts';
import type { MyFileNode } from '../records.ts';

const PAGE_SIZE = 100;

export interface FindRequest {
  readonly query: string;
  readonly kind: MyFileNode['kind'];
  readonly offset: number;
}

interface Found {
  readonly id: string;
  readonly path: string;
  readonly size: number | null;
  readonly sha256: string | null;
}

/** One page of those whose path has the query in it, in the order of their paths. */
export function findByPath(nodes: readonly MyFileNode[], { query, kind, offset }: FindRequest) {
  const wanted = foldedName(query);
  const pathOf = createPaths(nodes);
  const { compare } = new Intl.Collator();
  const order = (a: Found, b: Found) => compare(a.path, b.path) || compare(a.id, b.id);
  const end = offset + PAGE_SIZE;
  let count = 0;
  /** To sort all of many files would hold up the app: what comes after this page is left out early. */
  let first: Found[] = [];
  let last: Found | undefined;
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

/** A path begins at the highest folder that is listed, and ends where it would begin to repeat. */
function createPaths(nodes: readonly MyFileNode[]): (node: MyFileNode) => string {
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
