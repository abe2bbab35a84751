import type { PageConnection } from './page-connection.ts';

/** The page's variable that holds the closed shadow trees, after `exposeClosedShadowTrees`. */
export const CLOSED_SHADOW_TREES = 'globalThis[Symbol.for("closed trees")]';

interface Node {
  readonly backendNodeId: number;
  readonly children?: readonly Node[];
  readonly shadowRoots?: readonly Node[];
}

/**
 * Makes closed shadow trees available to scripts. The app's dialogs over a page are in such trees.
 */
export async function exposeClosedShadowTrees(page: PageConnection): Promise<void> {
  const { root } = await page.send('DOM.getDocument', { depth: 2, pierce: true });
  const elements = (root as Node).children?.flatMap(({ children }) => children ?? []) ?? [];
  await page.evaluate(`${CLOSED_SHADOW_TREES} = [], undefined`);
  for (const { backendNodeId } of elements.flatMap(({ shadowRoots }) => shadowRoots ?? [])) {
    const { object } = await page.send('DOM.resolveNode', { backendNodeId });
    await page.send('Runtime.callFunctionOn', {
      objectId: Object(object).objectId,
      functionDeclaration: `function () { ${CLOSED_SHADOW_TREES}.push(this); }`,
    });
  }
}
