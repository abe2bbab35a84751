import { isFiniteNumber, isText } from '../../common/records.ts';
import {
  badRequest,
  callOn,
  clip,
  DELETE_KEY,
  notInteractable,
  pageFunction,
  type ResolvedElement,
  refOf,
  resolveElement,
  selectOptions,
  startTyping,
} from '../../page-automation/index.ts';
import type { ChromeWrite } from '../tabs/chrome-tab.ts';
import { pressKey, typeInto } from './keyboard.ts';
import { type ChromeWriteContext, createCallConsent } from './write-gate.ts';
import { type ChromeWriterServices, toDisplayInput, toWriteResult } from './writer-services.ts';

const FORM_KIND = pageFunction(new URL('page/form-kind.ts', import.meta.url));
const SET_FORM_VALUE = pageFunction(new URL('page/set-form-value.ts', import.meta.url));
const TEXT_OF_EDITOR = 'function () { return this.textContent; }';
const LONGEST_TEXT = 20_000;
const MOST_VALUES = 100;
const LONGEST_VALUE = 1000;

type FormValue = string | number | boolean | readonly string[];

/** Sets a field of a form in one go. */
export function createFormInput({
  host,
  authorize,
  operations,
}: ChromeWriterServices): ChromeWrite {
  return async (tab, caller, values, signal) => {
    const value = formValueOf(values.value);
    const write = { host, tab, signal, caller, consent: createCallConsent(values) };
    const wanted = refOf(tab, values);
    const { ref } = wanted;
    const element = await resolveElement(write, wanted);
    const kind = await callOn(write, ref, element.objectId, FORM_KIND, []);
    if (kind === 'disabled') throw notInteractable(`element ${ref} is disabled or read-only.`);
    if (!['select', 'check', 'text', 'editor'].includes(String(kind))) {
      throw notInteractable(
        `element ${ref} is not a form field (text field, select, checkbox or radio). Use computer with left_click for buttons and custom controls.`,
      );
    }
    const isSelect = kind === 'select';
    const texts = typeof value === 'object' ? value : [String(value)];
    const target = await authorize(write, {
      action: isSelect ? 'select_option' : 'type',
      element: wanted,
      input: toDisplayInput(texts.join(', ')),
      refusePassword: true,
    });
    const agreed = target?.element ?? element;
    operations.aim(caller.sessionId, target ? { name: target.name } : {});
    const on = (pageFunction: string, ...given: unknown[]) =>
      callOn(write, ref, agreed.objectId, pageFunction, given);
    if (kind === 'editor') await fillEditor(write, agreed, texts.join());
    const shown = isSelect
      ? (await selectOptions(write, agreed, texts)).join(', ')
      : await (kind === 'editor' ? on(TEXT_OF_EDITOR) : on(SET_FORM_VALUE, value));
    if (!isText(shown)) throw notInteractable(`element ${ref} did not take the value.`);
    return toWriteResult(tab, `Set ${ref} to ${JSON.stringify(clip(shown))}`);
  };
}

/** It keeps a text of its own, and hears of what is typed, not of what a script does to the page. */
async function fillEditor(
  write: ChromeWriteContext,
  element: ResolvedElement,
  text: string,
): Promise<void> {
  const { host, tab, signal } = write;
  await startTyping(write, element, false, text);
  if (text !== '') return typeInto(write, { element }, text);
  await host.withoutOverlay(tab, signal, () => pressKey(write, { element }, DELETE_KEY));
}

function formValueOf(value: unknown): FormValue {
  const isEntry = (entry: unknown): entry is string =>
    isText(entry) && entry.length <= LONGEST_VALUE;
  if (typeof value === 'boolean' || isFiniteNumber(value)) return value;
  if (isText(value) && value.length <= LONGEST_TEXT) return value;
  if (Array.isArray(value) && value.length > 0 && value.length <= MOST_VALUES) {
    if (value.every(isEntry)) return value;
  }
  throw badRequest(
    'value must be the text, number, true/false (checkbox, radio) or option(s) to set',
  );
}
