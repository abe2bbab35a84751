import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { isFiniteNumber, isRecord, isText } from '../../common/records.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import {
  callOn,
  type ElementRef,
  nodeCommand,
  objectIdIn,
  objectIdOf,
  type ResolvedElement,
  refOf,
  resolveElement,
} from './elements.ts';
import { callInIsolatedWorld, currentDocument } from './isolated-world.ts';
import { parseAgentKey } from './keys.ts';
import { pageFunction } from './page-function.ts';
import type { ActionArguments } from './page-host.ts';
import { type ActionContext, sendCommand } from './page-host.ts';
import type { WriteAction } from './write-actions.ts';

/** How a write could send a form. */
export type SubmitMode = 'click' | 'enter' | 'ctrl-enter' | 'space';

/** The element that a write would act on. */
export interface WriteTarget {
  /** Absent where a key has nothing to go to. */
  readonly element?: ResolvedElement;
  /** None of the focused element, which a key goes to. */
  readonly ref?: string | undefined;
  /** Names the element itself, in its document: a ref names another one after the next snapshot. */
  readonly identity: string;
  readonly role: string;
  /** What stands there, when it has no name, as in most list items. */
  readonly name: string;
  /** Which a person reads there, and has not written. A page can call it something else. */
  readonly text: string;
  /** It takes a password or a verification code. */
  readonly password: boolean;
  readonly submitsForm: boolean;
  /** The label of the button that would send the form. */
  readonly submitter: string;
  /** The label of the button, link or the like that it is a part of. */
  readonly control: string;
  /** One types into it. */
  readonly field: boolean;
}

/** What takes a click on anything in it as its own. */
export const CLICKABLE_SELECTOR = [
  'a, button, label, summary',
  ...['button', 'link', 'menuitem', 'option', 'tab'].map((role) => `[role=${role}]`),
].join();
const INSPECT_ELEMENT = pageFunction(new URL('page/inspect-element.ts', import.meta.url));
const FOCUSED_ELEMENT = pageFunction(new URL('page/find-focused-element.ts', import.meta.url));
const LONGEST_TEXT = 200;
const NOTHING: WriteTarget = {
  identity: '',
  role: '',
  name: '',
  text: '',
  password: false,
  submitsForm: false,
  submitter: '',
  control: '',
  field: false,
};

export function submitMode(write: WriteAction, values: ActionArguments): SubmitMode | undefined {
  if (write === 'click') return 'click';
  if (write === 'type') return values.submit === true ? 'enter' : undefined;
  const press = write === 'press_key' && isText(values.key) ? parseAgentKey(values.key) : undefined;
  if (press?.key === ' ') return 'space';
  if (press?.key !== 'Enter') return undefined;
  return press.modifiers.some((modifier) => modifier === 'control' || modifier === 'meta')
    ? 'ctrl-enter'
    : 'enter';
}

export function writeNeedsInspection(write: WriteAction, values: ActionArguments): boolean {
  return submitMode(write, values) !== undefined;
}

/**
 * Looks at the element before anything is done to it: at the one with the focus for a key, else at the
 * given one or that of the ref.
 */
export async function inspectWriteTarget(
  context: ActionContext,
  write: WriteAction,
  values: ActionArguments,
  given?: ElementRef,
): Promise<WriteTarget> {
  const { tab } = context;
  const isKey = write === 'press_key';
  const element = isKey
    ? await focusedElement(context)
    : await resolveElement(context, given ?? refOf(tab, values));
  if (!element) return NOTHING;
  await sendCommand(context, 'Accessibility.enable');
  const query = { backendNodeId: element.node, fetchRelatives: false };
  const method = 'Accessibility.getPartialAXTree';
  const { nodes } = await nodeCommand(context, element.ref, method, query);
  const mode = submitMode(write, values);
  const { loaderId } = await currentDocument(context);
  const { role, name } = accessibleNameIn(nodes);
  const facts = await inspectElementOf(context, element, mode);
  return {
    element,
    ...(!isKey && { ref: element.ref }),
    identity: `${loaderId} ${element.node}`,
    role,
    name: name || facts.text,
    ...facts,
  };
}

/**
 * What a confirmation of the write is bound to: the element, and what the person has read there. Many pages
 * show the next entry of a list, or another price, in the same element.
 */
export function confirmationTargetOf(
  write: WriteAction,
  { key }: ActionArguments,
  { identity, name, control, submitter }: WriteTarget,
): string {
  const pressed = write === 'press_key' ? key : undefined;
  return JSON.stringify([identity, name, control, submitter, pressed]);
}

/** The texts in which words of high risk count: never what a text field is called. */
export function keywordNamesOf(
  write: WriteAction,
  values: ActionArguments,
  { name, text, field, submitter, control }: WriteTarget,
): readonly string[] {
  if (!writeNeedsInspection(write, values)) return [];
  const own = write === 'type' || field ? [] : [name, text, control];
  return [...new Set([...own, submitter])].filter((label) => label !== '');
}

export async function focusedElement(context: ActionContext): Promise<ResolvedElement | undefined> {
  const ref = 'focused element';
  const look = { functionDeclaration: FOCUSED_ELEMENT };
  let answer = await callInIsolatedWorld(context, look);
  let focused: FoundElement | undefined;
  for (;;) {
    const inside = await describeElement(context, ref, answer.result);
    focused = inside ?? focused;
    if (inside?.closedTree === undefined) return focused?.element;
    const tree = { ref, node: inside.closedTree };
    const call = { ...look, objectId: await objectIdOf(context, tree) };
    answer = await nodeCommand(context, ref, 'Runtime.callFunctionOn', call);
  }
}

/** The element that a page function answers, under the name by which the agent is told of it. */
export async function findElement(
  context: ActionContext,
  ref: string,
  functionDeclaration: string,
  values: readonly unknown[],
): Promise<ResolvedElement | undefined> {
  const find = { functionDeclaration, arguments: values.map((value) => ({ value })) };
  const { result } = await callInIsolatedWorld(context, find);
  return (await describeElement(context, ref, result))?.element;
}

interface FoundElement {
  readonly element: ResolvedElement;
  /** The browser's id of what a component keeps from the page's own scripts. */
  readonly closedTree: number | undefined;
}

async function describeElement(
  context: ActionContext,
  ref: string,
  remoteObject: unknown,
): Promise<FoundElement | undefined> {
  const objectId = objectIdIn(remoteObject);
  if (objectId === undefined) return undefined;
  const { node } = await nodeCommand(context, ref, 'DOM.describeNode', { objectId });
  const { backendNodeId, shadowRoots } = Object(node);
  const trees = Array.isArray(shadowRoots) ? shadowRoots.filter(isRecord) : [];
  const closed = trees.find(({ shadowRootType }) => shadowRootType === 'closed')?.backendNodeId;
  return {
    element: { ref, objectId, node: Number(backendNodeId) },
    closedTree: isFiniteNumber(closed) ? closed : undefined,
  };
}

/** The element that a write has been judged on; without one, that of the ref. */
export async function elementToWrite(
  context: ActionContext,
  values: ActionArguments,
  judged: WriteTarget | undefined,
): Promise<ResolvedElement> {
  const { tab } = context;
  return judged?.element ?? resolveElement(context, refOf(tab, values));
}

/** What only the page can tell of an element. */
type ElementFacts = Omit<WriteTarget, 'element' | 'ref' | 'identity' | 'role' | 'name'>;

export async function inspectElementOf(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  mode: SubmitMode | undefined,
): Promise<ElementFacts> {
  const values = [mode, CLICKABLE_SELECTOR];
  const answer = await callOn(context, ref, objectId, INSPECT_ELEMENT, values);
  const { password, submits, submitter, control, field, text } = isRecord(answer) ? answer : {};
  return {
    password: password === true,
    submitsForm: submits === true,
    submitter: textOf(submitter),
    control: textOf(control),
    field: field === true,
    text: textOf(text),
  };
}

function accessibleNameIn(nodes: unknown): Pick<WriteTarget, 'role' | 'name'> {
  const records = Array.isArray(nodes) ? nodes.filter(isRecord) : [];
  const node = records.find(({ ignored }) => ignored !== true) ?? records[0];
  return { role: textOf(Object(node?.role).value), name: textOf(Object(node?.name).value) };
}

function textOf(value: unknown): string {
  return isText(value) ? value.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT) : '';
}

export function secretField(): AgentBrowserError {
  return new AgentBrowserError(
    'password-field',
    `that is a password or verification-code field. ${BRAND_SHORT_NAME} never types passwords or verification codes: call browser_request_handoff with reason "login" so the user signs in themselves.`,
  );
}
