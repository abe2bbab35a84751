import type { Protocol } from 'devtools-protocol';
import { isNodeGone } from '../actions/elements.ts';
import { isolatedWorld } from '../actions/isolated-world.ts';
import { type ActionContext, sendCommand } from '../actions/page-host.ts';
import type { CapturedDom } from '../capture-dom.ts';

/**
 * Calls a function in the page with the nodes in all closed components, which it could not find by
 * itself.
 */
export async function callWithClosedTrees(
  context: ActionContext,
  dom: CapturedDom,
  call: Protocol.Runtime.CallFunctionOnRequest,
): Promise<Protocol.Runtime.CallFunctionOnResponse> {
  const executionContextId = await isolatedWorld(context);
  const resolve = async (backendNodeId: number) => {
    const node = { backendNodeId, executionContextId };
    const { object } = await sendCommand(context, 'DOM.resolveNode', node);
    // The page cannot access nodes in frames of other sites.
    return object.objectId === undefined ? undefined : { objectId: object.objectId };
  };
  const ignoreGone = (error: unknown) => {
    if (!isNodeGone(error)) throw error;
  };
  const nodes = closedTreesOf(dom);
  const trees = await Promise.all(nodes.map((node) => resolve(node).catch(ignoreGone)));
  return sendCommand(context, 'Runtime.callFunctionOn', {
    ...call,
    arguments: trees.filter((tree) => tree !== undefined),
    executionContextId,
  });
}

/** Returns the node IDs of the trees. */
function closedTreesOf({ documents, strings }: CapturedDom): readonly number[] {
  return documents.flatMap(({ nodes: { shadowRootType, backendNodeId } }) =>
    (shadowRootType?.index ?? []).flatMap((node, place) => {
      const type = strings[shadowRootType?.value[place] ?? -1];
      return type === 'closed' ? (backendNodeId?.[node] ?? []) : [];
    }),
  );
}
