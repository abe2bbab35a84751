import { isRecord, isText } from '../../common/records.ts';
import { clip } from './clip.ts';
import { callOn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';

const TYPING_RESULT = pageFunction(new URL('page/typing-result.ts', import.meta.url));

/**
 * Returns the end of "Typed …, but …" if a text that was just typed may not be where the agent expects it.
 * Not for secret fields, because it may say what the element holds.
 */
export async function typingProblem(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  text: string,
): Promise<string | undefined> {
  const result = await callOn(context, ref, objectId, TYPING_RESULT, [text]).catch(() => {
    // The text may have led to another page.
    context.signal.throwIfAborted();
    return undefined;
  });
  if (!isRecord(result)) return undefined;
  const { isVisible, isSplit, held } = result;
  const check = 'so look at the page to check where the text is';
  if (isVisible !== true) return `the field is invisible, ${check}`;
  if (isSplit === true) return 'its other lines are in new paragraphs beside this one';
  if (!isText(held)) return undefined;
  return held === ''
    ? `the field is empty now, ${check}`
    : `the field now holds ${JSON.stringify(clip(held))}`;
}
