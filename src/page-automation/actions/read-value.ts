import { isText } from '../../common/records.ts';
import { clip } from './clip.ts';
import { callOn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';

const READ_VALUE = pageFunction(new URL('page/read-value.ts', import.meta.url));

/** Returns the start of what the element holds, or undefined if that is unknown, as when the page has moved on. */
export async function readValue(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
): Promise<string | undefined> {
  const value = await callOn(context, ref, objectId, READ_VALUE, []).catch(() => {
    context.signal.throwIfAborted();
    return undefined;
  });
  return isText(value) ? clip(value) : undefined;
}
