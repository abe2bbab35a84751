import type { MyFileNode } from '../../library/records.ts';

/** A file space's listing, looked through by place. It follows what an upload adds. */
export interface NodeTree {
  get(id: string | undefined): MyFileNode | undefined;
  children(parentId: string | null): readonly MyFileNode[];
  /** The node that these names lead to, from folder to folder; without any, the first itself. */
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
      const before = byId.get(node.id);
      if (before) {
        byParent.set(
          before.parentId,
          children(before.parentId).filter(({ id }) => id !== node.id),
        );
      }
      byId.set(node.id, node);
      byParent.set(node.parentId, [...children(node.parentId), node]);
    },
  });
}
