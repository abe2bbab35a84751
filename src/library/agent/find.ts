import type { MyFileNode } from '../records.ts';

const PAGE_SIZE = 100;

export interface FindRequest {
  readonly query: string;
  readonly kind: MyFileNode['kind'];
  readonly offset: number;
}

/** One page of those whose path has the query in it, in the order of their paths. */
export function findNodes(nodes: readonly MyFileNode[], { query, kind, offset }: FindRequest) {
  const wanted = query.toLocaleLowerCase();
  const pathOf = createPaths(nodes);
  const { compare } = new Intl.Collator();
  const found = nodes
    .filter((node) => node.kind === kind)
    .map((node) => ({
      id: node.id,
      path: pathOf(node),
      size: node.byteSize,
      sha256: node.sha256,
    }))
    .filter(({ path }) => path.toLocaleLowerCase().includes(wanted))
    .sort((a, b) => compare(a.path, b.path) || compare(a.id, b.id));
  const end = offset + PAGE_SIZE;
  const truncated = found.length > end;
  return { found: found.slice(offset, end), truncated, nextOffset: truncated ? end : null };
}

/** A path begins at the highest folder that is listed, and ends where it would begin to repeat. */
function createPaths(nodes: readonly MyFileNode[]): (node: MyFileNode) => string {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const folders = new Map<string, string>();

  function folderPath(id: string): string {
    const known = folders.get(id);
    if (known !== undefined) return known;
    const names: string[] = [];
    const seen = new Set<string>();
    for (let folder = byId.get(id); folder && !seen.has(folder.id); ) {
      seen.add(folder.id);
      names.unshift(folder.name);
      folder = byId.get(folder.parentId ?? '');
    }
    const path = names.join('/');
    folders.set(id, path);
    return path;
  }

  return ({ name, parentId, kind, id }) => {
    if (kind === 'folder') return folderPath(id);
    return parentId !== null && byId.has(parentId) ? `${folderPath(parentId)}/${name}` : name;
  };
}
