import type { Protocol } from 'devtools-protocol';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { isText } from '../../common/records.ts';
import { nameOrTitleOf } from '../accessible-name.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { SECRET_FIELDS } from '../secrets/secret-fields.ts';
import {
  callOn,
  type ElementRef,
  nodeCommand,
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

/** The kind of input with which a write could submit a form. */
export type SubmitMode = 'click' | 'enter' | 'ctrl-enter' | 'space';

/** The element that a write would act on. */
export interface WriteTarget {
  /** Undefined for a key press if no element has the focus. */
  readonly element?: ResolvedElement;
  /** The agent's ref. Undefined for a key press, which goes to the focused element. */
  readonly ref?: string | undefined;
  /**
   * Identifies the element and its document. A ref can belong to another element after the next
   * snapshot.
   */
  readonly identity: string;
  readonly role: string;
  /** The accessible name, or the element's text if it has none, as most list items. */
  readonly name: string;
  /**
   * The name, in which secrets are masked. Nothing may be decided by it: a page could hide a
   * high-risk word in this way.
   */
  readonly nameForAgent: string;
  /**
   * The visible text, except what the user has typed. The page can set a different accessible name.
   */
  readonly text: string;
  /** True if the element is for a password or a verification code. */
  readonly password: boolean;
  readonly submitsForm: boolean;
  /** Label of the button that would submit the form. */
  readonly submitter: string;
  /** Label of the button, link or similar control that contains the element. */
  readonly control: string;
  /** True if the element is a text field. */
  readonly field: boolean;
}

/** Matches controls that handle clicks on everything inside them. */
export const CLICKABLE_SELECTOR = [
  'a, button, label, summary',
  ...['button', 'link', 'menuitem', 'option', 'tab'].map((role) => `[role=${role}]`),
].join();
const INSPECT_ELEMENT = pageFunction(
  new URL('page/inspect-element.ts', import.meta.url),
  SECRET_FIELDS,
);
const FOCUSED_ELEMENT = pageFunction(new URL('page/find-focused-element.ts', import.meta.url));
const MAX_TEXT_LENGTH = 200;
const NO_TARGET: WriteTarget = {
  identity: '',
  role: '',
  name: '',
  nameForAgent: '',
  text: '',
  password: false,
  submitsForm: false,
  submitter: '',
  control: '',
  field: false,
};

export function submitMode(action: WriteAction, values: ActionArguments): SubmitMode | undefined {
  if (action === 'click') return 'click';
  if (action === 'type') return values.submit === true ? 'enter' : undefined;
  const press =
    action === 'press_key' && isText(values.key) ? parseAgentKey(values.key) : undefined;
  if (press?.key === ' ') return 'space';
  if (press?.key !== 'Enter') return undefined;
  return press.modifiers.some((modifier) => modifier === 'control' || modifier === 'meta')
    ? 'ctrl-enter'
    : 'enter';
}

export function writeNeedsInspection(action: WriteAction, values: ActionArguments): boolean {
  return submitMode(action, values) !== undefined;
}

/**
 * Describes the element on which an action would run. This is the focused element for a key press,
 * and otherwise the given element or that of the ref.
 */
export async function inspectWriteTarget(
  context: ActionContext,
  action: WriteAction,
  values: ActionArguments,
  given?: ElementRef,
): Promise<WriteTarget> {
  const { tab } = context;
  const isKey = action === 'press_key';
  const element = isKey
    ? await focusedElement(context)
    : await resolveElement(context, given ?? refOf(tab, values));
  if (!element) return NO_TARGET;
  await sendCommand(context, 'Accessibility.enable');
  const query = { backendNodeId: element.node, fetchRelatives: false };
  const method = 'Accessibility.getPartialAXTree';
  const { nodes } = await nodeCommand(context, element.ref, method, query);
  const mode = submitMode(action, values);
  const { loaderId } = await currentDocument(context);
  const { role, name } = accessibleNameIn(nodes);
  // A click on one of several texts is a click on all of them, as in a button.
  const around = element.isText ? tab.clickableParts?.get(element.node) : undefined;
  const whole =
    around && !around.hasControls
      ? await resolveElement(context, { ref: element.ref, node: around.id })
      : element;
  const elementFacts = await inspectElementOf(context, whole, mode, name);
  return {
    element,
    ...(!isKey && { ref: element.ref }),
    identity: `${loaderId} ${element.node}`,
    role,
    name: name || elementFacts.text,
    ...elementFacts,
  };
}

/**
 * Returns the target for which a confirmation is valid: the element with the texts that the user
 * has read there. Many pages reuse an element for the next list entry or another price.
 */
export function confirmationTargetOf(
  action: WriteAction,
  { key }: ActionArguments,
  { identity, name, control, submitter }: WriteTarget,
): string {
  const pressed = action === 'press_key' ? key : undefined;
  return JSON.stringify([identity, name, control, submitter, pressed]);
}

/**
 * Returns the texts to search for high-risk words. The name of a text field is never one of them.
 */
export function keywordNamesOf(
  action: WriteAction,
  values: ActionArguments,
  { name, text, field, submitter, control }: WriteTarget,
): readonly string[] {
  if (!writeNeedsInspection(action, values)) return [];
  const ownLabels = action === 'type' || field ? [] : [name, text, control];
  return [...new Set([...ownLabels, submitter])].filter((label) => label !== '');
}

export async function focusedElement(context: ActionContext): Promise<ResolvedElement | undefined> {
  const ref = 'focused element';
  const call = { functionDeclaration: FOCUSED_ELEMENT };
  let response = await callInIsolatedWorld(context, call);
  let focused: FoundElement | undefined;
  for (;;) {
    const inside = await describeElement(context, ref, response.result);
    focused = inside ?? focused;
    if (inside?.closedShadowRoot === undefined) return focused?.element;
    const shadowRoot = { ref, node: inside.closedShadowRoot };
    const objectId = await objectIdOf(context, shadowRoot);
    response = await nodeCommand(context, ref, 'Runtime.callFunctionOn', { ...call, objectId });
  }
}

/**
 * Returns the element that a page function finds. Errors for the agent call it by the given ref.
 */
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
  /** Node ID of the element's closed shadow root, which page scripts cannot access. */
  readonly closedShadowRoot: number | undefined;
}

async function describeElement(
  context: ActionContext,
  ref: string,
  { objectId }: Protocol.Runtime.RemoteObject,
): Promise<FoundElement | undefined> {
  if (objectId === undefined) return undefined;
  const { node } = await nodeCommand(context, ref, 'DOM.describeNode', { objectId });
  const { backendNodeId, shadowRoots = [] } = node;
  const closed = shadowRoots.find(({ shadowRootType }) => shadowRootType === 'closed');
  return {
    element: { ref, objectId, node: backendNodeId },
    closedShadowRoot: closed?.backendNodeId,
  };
}

/**
 * Returns the element for which a write was allowed, or that of the ref if no check was necessary.
 */
export async function elementToWrite(
  context: ActionContext,
  values: ActionArguments,
  checkedTarget: WriteTarget | undefined,
): Promise<ResolvedElement> {
  const { tab } = context;
  return checkedTarget?.element ?? resolveElement(context, refOf(tab, values));
}

/** Facts about an element that are read by a function in the page. */
type ElementFacts = Omit<WriteTarget, 'element' | 'ref' | 'identity' | 'role' | 'name'>;

export async function inspectElementOf(
  context: ActionContext,
  { ref, objectId }: ResolvedElement,
  mode: SubmitMode | undefined,
  name = '',
): Promise<ElementFacts> {
  const values = [name, mode, CLICKABLE_SELECTOR];
  const response = await callOn(context, ref, objectId, INSPECT_ELEMENT, values);
  const { nameForAgent, password, submits, submitter, control, field, text } = Object(response);
  return {
    nameForAgent: textOf(nameForAgent),
    password: password === true,
    submitsForm: submits === true,
    submitter: textOf(submitter),
    control: textOf(control),
    field: field === true,
    text: textOf(text),
  };
}

function accessibleNameIn(
  nodes: readonly Protocol.Accessibility.AXNode[],
): Pick<WriteTarget, 'role' | 'name'> {
  const node = nodes.find(({ ignored }) => !ignored) ?? nodes[0];
  return { role: textOf(node?.role?.value), name: textOf(node && nameOrTitleOf(node)) };
}

function textOf(value: unknown): string {
  return isText(value) ? value.replace(/\s+/g, ' ').trim().slice(0, MAX_TEXT_LENGTH) : '';
}

export function secretField(): AgentBrowserError {
  return new AgentBrowserError(
    'password-field',
    `that is a password or verification-code field. ${BRAND_SHORT_NAME} never types passwords or verification codes: call browser_request_handoff with reason "login" so the user signs in themselves.`,
  );
}
