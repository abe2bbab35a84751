import type { PageConnection } from './page-connection.ts';

/** Where the page's scripts find the closed trees that stand over the page. */
export const CLOSED_SHADOW_TREES = 'globalThis[Symbol.for("closed trees")]';

interface Node {
  readonly backendNodeId: number;
  readonly children?: readonly Node[];
  readonly shadowRoots?: readonly Node[];
}

/** What the app draws over a page is hidden from scripts. A person sees it, and so has to find it. */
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
