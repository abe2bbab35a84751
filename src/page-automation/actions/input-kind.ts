import { isOneOf } from '../../common/records.ts';
import { callOn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';

const INPUT_KIND = pageFunction(new URL('page/input-kind.ts', import.meta.url));

/** Elements that typed text goes into. Only the last is a frame, of another site. */
const TEXT_KINDS = ['text', 'content', 'edit-context', 'foreign-frame'] as const;
/** Fields whose value can only be set, elements that take no input, and those that take none now. */
const OTHER_KINDS = ['date', 'picker', 'select', 'check', 'none', 'disabled'] as const;

/** How an element takes input. */
export type InputKind = (typeof TEXT_KINDS | typeof OTHER_KINDS)[number];

export async function inputKindOf(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
): Promise<InputKind> {
  const kind = await callOn(context, ref, objectId, INPUT_KIND, []);
  return isOneOf([...TEXT_KINDS, ...OTHER_KINDS], kind) ? kind : 'none';
}
