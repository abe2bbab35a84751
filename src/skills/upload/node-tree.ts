import type { MyFileNode } from '../../library/records.ts';
import { findFreeName } from './target-names.ts';

/** Finds files and folders in a file space's listing. Call `put` for what an upload adds. */
export interface NodeTree {
  get(id: string | undefined): MyFileNode | undefined;
  children(parentId: string | null): readonly MyFileNode[];
  /**
   * Returns the first name, with a number if necessary, that is free or belongs to a node that may be
   * used, and that node. Every upload finds the same one.
   */
  findName(
    parentId: string | null,
    wanted: string,
    mayUse: (node: MyFileNode) => boolean,
  ): { readonly name: string; readonly node: MyFileNode | undefined };
  /**
   * Returns the file that an upload into this folder would replace, by its path there. Without names,
   * returns the first node itself.
   */
  findFile(id: string | undefined, names: readonly string[]): MyFileNode | undefined;
  put(node: MyFileNode): void;
}

export function createNodeTree(nodes: readonly MyFileNode[]): NodeTree {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const byParent = Map.groupBy(nodes, ({ parentId }) => parentId);
  const children = (parentId: string | null) => byParent.get(parentId) ?? [];

  const findName: NodeTree['findName'] = (parentId, wanted, mayUse) => {
    const siblings = children(parentId);
    const named = (lowerCaseName: string) =>
      siblings.find(({ name }) => name.toLowerCase() === lowerCaseName);
    const free = findFreeName(wanted, (candidate) => {
      const node = named(candidate);
      return node !== undefined && !mayUse(node);
    });
    return { name: free, node: named(free.toLowerCase()) };
  };

  return Object.freeze<NodeTree>({
    get: (id = '') => byId.get(id),
    children,
    findName,
    findFile(id = '', names) {
      let node = byId.get(id);
      for (const [index, name] of names.entries()) {
        const kind = index === names.length - 1 ? 'file' : 'folder';
        node = node && findName(node.id, name, (found) => found.kind === kind).node;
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
