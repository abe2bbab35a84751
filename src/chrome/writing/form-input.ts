import { isFiniteNumber, isText } from '../../common/records.ts';
import {
  badRequest,
  callOn,
  clip,
  type InputKind,
  inputKindOf,
  notInteractable,
  pageFunction,
  type ResolvedElement,
  readValue,
  refOf,
  replaceText,
  resolveElement,
  selectOptions,
  setFieldValue,
  typingProblem,
} from '../../page-automation/index.ts';
import type { ChromeWrite } from '../tabs/chrome-tab.ts';
import { pressInPage } from './keyboard.ts';
import { type ChromeWriteContext, createCallConsent } from './write-gate.ts';
import { type ChromeWriterServices, toDisplayInput, toWriteResult } from './writer-services.ts';

const SET_CHECKED = pageFunction(new URL('page/set-checked.ts', import.meta.url));
const MAX_TEXT_LENGTH = 20_000;
const MOST_VALUES = 100;
const MAX_VALUE_LENGTH = 1000;

type FormValue = string | number | boolean | readonly string[];

/** Creates the tool that sets the value of a form field or an editor in one step. */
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
    const kind = await inputKindOf(write, element);
    if (kind === 'disabled') throw notInteractable(`element ${ref} is disabled or read-only.`);
    if (kind === 'none' || kind === 'foreign-frame') {
      throw notInteractable(
        `element ${ref} is not a form field (text field, select, checkbox or radio). Use computer with left_click for buttons and custom controls.`,
      );
    }
    const texts = typeof value === 'object' ? value : [String(value)];
    const target = await authorize(write, {
      action: kind === 'select' ? 'select_option' : 'type',
      element: wanted,
      input: toDisplayInput(texts.join(', ')),
      refusePassword: true,
    });
    operations.aim(caller.sessionId, target ? { name: target.name } : {});
    const agreed = target?.element ?? element;
    if (kind === 'content' || kind === 'edit-context') {
      return toWriteResult(tab, await fillEditor(write, agreed, texts.join()));
    }
    const shown = await setValue(write, agreed, kind, value);
    if (shown === undefined) throw notInteractable(`element ${ref} did not take the value.`);
    return toWriteResult(tab, `Set ${ref} to ${JSON.stringify(clip(shown))}`);
  };
}

/** Replaces the text of an editor. Returns what the agent has done. */
async function fillEditor(
  write: ChromeWriteContext,
  element: ResolvedElement,
  text: string,
): Promise<string> {
  const { ref } = element;
  await replaceText(write, element, text, (key) => pressInPage(write, element, key));
  const problem = text === '' ? undefined : await typingProblem(write, element, text);
  if (problem !== undefined) return `Typed the text into ${ref}, but ${problem}`;
  const shown = await readValue(write, element);
  return shown === undefined
    ? `Replaced the text in ${ref}. The new content cannot be read: take a screenshot to check it`
    : `Set ${ref} to ${JSON.stringify(shown)}`;
}

/** Returns what the element shows afterwards, or undefined if it refuses the value. */
async function setValue(
  write: ChromeWriteContext,
  element: ResolvedElement,
  kind: InputKind,
  value: FormValue,
): Promise<string | undefined> {
  const texts = typeof value === 'object' ? value : [String(value)];
  switch (kind) {
    case 'select':
      return (await selectOptions(write, element, texts)).join(', ');
    case 'check': {
      const { ref, objectId } = element;
      const state = await callOn(write, ref, objectId, SET_CHECKED, [value]);
      return isText(state) ? state : undefined;
    }
    default:
      return setFieldValue(write, element, texts.join());
  }
}

function formValueOf(value: unknown): FormValue {
  const isEntry = (entry: unknown): entry is string =>
    isText(entry) && entry.length <= MAX_VALUE_LENGTH;
  if (typeof value === 'boolean' || isFiniteNumber(value)) return value;
  if (isText(value) && value.length <= MAX_TEXT_LENGTH) return value;
  if (Array.isArray(value) && value.length > 0 && value.length <= MOST_VALUES) {
    if (value.every(isEntry)) return value;
  }
  throw badRequest(
    'value must be the text, number, true/false (checkbox, radio) or option(s) to set',
  );
}
