import type { Protocol } from 'devtools-protocol';
import { describeError } from '../../common/errors.ts';
import { type ActionContext, sendCommand } from './page-host.ts';

/** Name of the isolated world in which the app's functions run in a page. */
export const WORLD_NAME = 'agent';

/** The document in a tab. It changes with each load. */
export interface CurrentDocument {
  readonly frameId: string;
  readonly loaderId: string;
}

export async function currentDocument(context: ActionContext): Promise<CurrentDocument> {
  const { frameTree } = await sendCommand(context, 'Page.getFrameTree');
  const { id, loaderId } = frameTree.frame;
  return { frameId: id, loaderId };
}

/**
 * Returns the ID of the execution context for the app's functions. It shares the page's elements,
 * but not its scripts, so the page cannot replace built-in functions there. The browser creates one
 * per document and reuses it.
 */
export async function isolatedWorld(context: ActionContext): Promise<number> {
  const { frameId } = await currentDocument(context);
  const world = { frameId, worldName: WORLD_NAME };
  const created = await sendCommand(context, 'Page.createIsolatedWorld', world);
  return created.executionContextId;
}

/** Calls a function in the isolated world. Retries once if the page navigates at that moment. */
export function callInIsolatedWorld(
  context: ActionContext,
  call: Protocol.Runtime.CallFunctionOnRequest,
): Promise<Protocol.Runtime.CallFunctionOnResponse> {
  const send = async () => {
    const executionContextId = await isolatedWorld(context);
    return sendCommand(context, 'Runtime.callFunctionOn', { ...call, executionContextId });
  };
  return send().catch((error: unknown) => {
    if (/cannot find context/i.test(describeError(error))) return send();
    throw error;
  });
}
