import type { MyFileNode } from '../../library/records.ts';

/** Finds files and folders in a file space's listing. Call `put` for what an upload adds. */
export interface NodeTree {
  get(id: string | undefined): MyFileNode | undefined;
  children(parentId: string | null): readonly MyFileNode[];
  /** Follows the names from a folder downwards. Without names, returns the first node itself. */
  find(id: string | undefined, names: readonly string[]): MyFileNode | undefined;
  put(node: MyFileNode): void;
}

export function createNodeTree(nodes: readonly MyFileNode[]): NodeTree {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const byParent = Map.groupBy(nodes, ({ parentId }) => parentId);
  const children = (parentId: string | null) => byParent.get(parentId) ?? [];

  return Object.freeze<NodeTree>({
    get: (id = '') => byId.get(id),
    children,
    find(id = '', names) {
      let node = byId.get(id);
      for (const name of names) {
        node = node && children(node.id).find((child) => child.name === name);
      }
      return node;
    },
    put(node) {
      const previous = byId.get(node.id);
      if (previous) {
        byParent.set(
          previous.parentId,
          children(previous.parentId).filter(({ id }) => id !== node.id),
        );
      }
      byId.set(node.id, node);
      byParent.set(node.parentId, [...children(node.parentId), node]);
    },
  });
}
