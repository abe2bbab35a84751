import { describeError } from '../../common/errors.ts';
import type { PageHost, PageTab } from './page-host.ts';

/** What a tab shows: another one after each load. */
export interface CurrentDocument {
  readonly frameId: string;
  readonly loaderId: string;
}

export async function currentDocument(
  host: PageHost,
  tab: PageTab,
  signal: AbortSignal,
): Promise<CurrentDocument> {
  const { frameTree } = await host.command(tab, 'Page.getFrameTree', undefined, signal);
  const { id, loaderId } = Object(Object(frameTree).frame);
  return { frameId: String(id), loaderId: String(loaderId) };
}

/**
 * The context in which our functions run. They find the page's elements there, but the browser's own
 * functions, whatever the page's scripts have put in their place. The browser makes one for each
 * document, and names the same one from then on.
 */
export async function isolatedWorld(
  host: PageHost,
  tab: PageTab,
  signal: AbortSignal,
): Promise<number> {
  const { frameId } = await currentDocument(host, tab, signal);
  const world = { frameId, worldName: 'agent' };
  const created = await host.command(tab, 'Page.createIsolatedWorld', world, signal);
  return Number(created.executionContextId);
}

/** Calls a function there that needs no element. A page that is just being left has the next one answer. */
export function callInIsolatedWorld(
  host: PageHost,
  tab: PageTab,
  call: { readonly functionDeclaration: string },
  signal: AbortSignal,
): Promise<Readonly<Record<string, unknown>>> {
  const send = async () => {
    const executionContextId = await isolatedWorld(host, tab, signal);
    return host.command(tab, 'Runtime.callFunctionOn', { ...call, executionContextId }, signal);
  };
  return send().catch((error: unknown) => {
    if (/cannot find context/i.test(describeError(error))) return send();
    throw error;
  });
}
