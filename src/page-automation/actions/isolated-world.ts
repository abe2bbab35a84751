import { describeError } from '../../common/errors.ts';
import { type ActionContext, sendCommand } from './page-host.ts';

/** What a tab shows: another one after each load. */
export interface CurrentDocument {
  readonly frameId: string;
  readonly loaderId: string;
}

export async function currentDocument(context: ActionContext): Promise<CurrentDocument> {
  const { frameTree } = await sendCommand(context, 'Page.getFrameTree');
  const { id, loaderId } = Object(Object(frameTree).frame);
  return { frameId: String(id), loaderId: String(loaderId) };
}

/**
 * The context in which our functions run. They find the page's elements there, but the browser's own
 * functions, whatever the page's scripts have put in their place. The browser makes one for each
 * document, and names the same one from then on.
 */
export async function isolatedWorld(context: ActionContext): Promise<number> {
  const { frameId } = await currentDocument(context);
  const world = { frameId, worldName: 'agent' };
  const created = await sendCommand(context, 'Page.createIsolatedWorld', world);
  return Number(created.executionContextId);
}

/** Calls a function there that needs no element. A page that is just being left has the next one answer. */
export function callInIsolatedWorld(
  context: ActionContext,
  call: { readonly functionDeclaration: string },
): Promise<Readonly<Record<string, unknown>>> {
  const send = async () => {
    const executionContextId = await isolatedWorld(context);
    return sendCommand(context, 'Runtime.callFunctionOn', { ...call, executionContextId });
  };
  return send().catch((error: unknown) => {
    if (/cannot find context/i.test(describeError(error))) return send();
    throw error;
  });
}
