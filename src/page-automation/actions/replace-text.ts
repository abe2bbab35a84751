import { setTimeout as sleep } from 'node:timers/promises';
import { describeKey, type KeyPress, lastKeyOf } from '../../common/keys.ts';
import { isText } from '../../common/records.ts';
import { callOn, type ResolvedElement } from './elements.ts';
import { inputKindOf } from './input-kind.ts';
import { DELETE_KEY } from './keys.ts';
import { pageFunction } from './page-function.ts';
import type { ActionContext } from './page-host.ts';
import { badRequest, notInteractable } from './refusals.ts';

const SELECT_CONTENT_FILE = new URL('page/select-content.ts', import.meta.url);
const SELECT_CONTENT = pageFunction(SELECT_CONTENT_FILE);
const INSERT_TEXT = pageFunction(
  new URL('page/insert-text.ts', import.meta.url),
  SELECT_CONTENT_FILE,
  new URL('page/dispatch-composition.ts', import.meta.url),
);
const SET_FIELD_VALUE = pageFunction(new URL('page/set-field-value.ts', import.meta.url));
/** The browser reports a selection to the page only with the next frame. */
const SELECTION_DELAY_MS = 50;

/**
 * Replaces the content of an element with a text. An empty text clears the element. `press` presses
 * a key in this element.
 */
export async function replaceText(
  context: ActionContext,
  element: ResolvedElement,
  text: string,
  press: (key: KeyPress) => Promise<void>,
): Promise<void> {
  const { ref, objectId } = element;
  const kind = await inputKindOf(context, element);
  if (kind === 'disabled') throw notInteractable(`element ${ref} is disabled or read-only.`);
  const isField = kind === 'text' || kind === 'date';
  if (!isField && kind !== 'content' && kind !== 'edit-context') {
    throw notInteractable(
      `element ${ref} is not a text field. Call browser_snapshot and pick a textbox, searchbox or combobox ref.`,
    );
  }
  const callWithFocus = async (script: string, values: readonly unknown[]) => {
    const result = await callOn(context, ref, objectId, script, values);
    if (result !== 'not-focused') return result;
    throw notInteractable(
      `element ${ref} cannot receive the focus, so nothing was typed. It may be hidden or covered by a dialog: call browser_snapshot.`,
    );
  };
  const selected = await callWithFocus(SELECT_CONTENT, []);
  // Editors that keep their own text replace or clear only what they know to be selected.
  await sleep(SELECTION_DELAY_MS, undefined, { signal: context.signal });
  if (kind === 'date' || (isField && text === '' && selected === 'selected')) {
    if ((await setFieldValue(context, element, text)) !== undefined) return;
    throw badRequest(
      `element ${ref} accepts only a date or time, and the text is not in its format, so nothing was typed. Formats: date 2024-05-31, time 13:45, date and time 2024-05-31T13:45, month 2024-05, week 2024-W22.`,
    );
  }
  // Editors that keep their own text notice a key press, but not what a script does to the page.
  if (text === '') return press(DELETE_KEY);
  const { key, code, windowsVirtualKeyCode: keyCode } = describeKey(lastKeyOf(text) ?? '', []);
  await callWithFocus(INSERT_TEXT, [text, { key, code, keyCode }]);
}

/**
 * Sets the value of a field without typing. Returns the new value, or undefined if the field
 * refuses it.
 */
export async function setFieldValue(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  text: string,
): Promise<string | undefined> {
  const value = await callOn(context, ref, objectId, SET_FIELD_VALUE, [text]);
  return isText(value) ? value : undefined;
}
