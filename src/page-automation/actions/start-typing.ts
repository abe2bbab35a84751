import type { AgentBrowserError } from '../agent-browser-error.ts';
import { callOn, type ResolvedElement } from './elements.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { badRequest, notInteractable } from './refusals.ts';

const START_TYPING = pageFunction(new URL('page/prepare-for-typing.ts', import.meta.url));

/** Of what the page has against a text for the element. */
const REFUSALS: ReadonlyMap<unknown, (ref: string) => AgentBrowserError> = new Map(
  Object.entries({
    'not-editable': (ref) =>
      notInteractable(
        `element ${ref} is not a text field. Call browser_snapshot and pick a textbox, searchbox or combobox ref.`,
      ),
    disabled: (ref) => notInteractable(`element ${ref} is disabled or read-only.`),
    'not-focused': (ref) =>
      notInteractable(
        `element ${ref} does not take the focus, so nothing was typed. Call browser_snapshot; it may be hidden, or covered by a dialog.`,
      ),
    'no-date': (ref) =>
      badRequest(
        `element ${ref} takes a date or a time, which the text is not, so nothing was typed. Write a date as 2024-05-31, a time as 13:45, both as 2024-05-31T13:45, a month as 2024-05, a week as 2024-W22.`,
      ),
  } satisfies Record<string, (ref: string) => AgentBrowserError>),
);

/** Readies the element for a text in the place of all that it holds. Answers what is left to do. */
export async function startTyping(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  isField: boolean,
  text: string,
): Promise<unknown> {
  const started = await callOn(context, ref, objectId, START_TYPING, [isField, text]);
  const refusal = REFUSALS.get(started);
  if (refusal) throw refusal(ref);
  return started;
}
