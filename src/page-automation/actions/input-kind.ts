import { isOneOf } from '../../common/records.ts';
import type { AgentBrowserError } from '../agent-browser-error.ts';
import { callOn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { notInteractable } from './refusals.ts';

const INPUT_KIND = pageFunction(new URL('page/input-kind.ts', import.meta.url));

/** Kinds of elements that typed text goes into. The last is a frame of another site. */
const TEXT_KINDS = ['text', 'content', 'edit-context', 'foreign-frame'] as const;
/** The value of "date" and "picker" fields can only be set. "disabled" includes read-only fields. */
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

/**
 * Rejects unless text that is typed now goes into the focused element. The browser inserts text at the caret,
 * which stays where it was when a button takes the focus: that may be in a password field.
 */
export async function assertFocusTakesText(
  context: ActionContext,
  focused: ResolvedElement | undefined,
): Promise<ResolvedElement> {
  const kind = focused ? await inputKindOf(context, focused) : 'none';
  if (focused && isOneOf(TEXT_KINDS, kind)) return focused;
  if (kind === 'date' || kind === 'picker') {
    throw notInteractable(
      'the focused field does not take typed text, so nothing was typed. Set its value with form_input.',
    );
  }
  throw noTextField();
}

export function noTextField(): AgentBrowserError {
  return notInteractable(
    'no element that takes text has the focus, so nothing was typed. Click the field first.',
  );
}
