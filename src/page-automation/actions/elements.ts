import type { Protocol } from 'devtools-protocol';
import { describeError } from '../../common/errors.ts';
import { isRecord, nonEmptyText } from '../../common/records.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { callInIsolatedWorld, isolatedWorld } from './isolated-world.ts';
import {
  type ActionArguments,
  type ActionContext,
  type CommandName,
  type CommandParameters,
  type CommandResult,
  type PageTab,
  sendCommand,
} from './page-host.ts';
import { badRequest } from './refusals.ts';

/** An element with the agent's name for it and the browser's node ID. */
export interface ElementRef {
  readonly ref: string;
  readonly node: number;
}

/** An element on which functions can be called in the page. */
export interface ResolvedElement extends ElementRef {
  readonly objectId: string;
  /** True if the agent's ref stands for a text in this element. */
  readonly isText?: boolean;
}

/** A rectangle in CSS pixels, relative to the top left of the visible part of the page. */
export interface ElementBox {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export function refOf(tab: PageTab, values: ActionArguments): ElementRef {
  const ref = nonEmptyText(values.ref);
  if (ref === undefined) {
    throw badRequest(
      'ref is required: an element ref such as e5 from the latest browser_snapshot.',
    );
  }
  const node = tab.refs.get(ref);
  if (node === undefined) throw staleRef(ref);
  return { ref, node };
}

export function staleRef(ref: string): AgentBrowserError {
  return new AgentBrowserError(
    'stale-ref',
    `ref ${ref} is not in this tab's latest snapshot (refs expire at the next snapshot or navigation). Call browser_snapshot and use a ref from it.`,
  );
}

const NODE_GONE =
  /no node (with given id|found)|could not find node|does not belong to the document|cannot find context with specified id|(node|frame) is detached/i;
const NODE_HIDDEN = /could not compute box model|does not have a layout object/i;

/** Returns true if a DevTools error means that the element is no longer in the page. */
export function isNodeGone(error: unknown): boolean {
  return NODE_GONE.test(describeError(error));
}

/**
 * Sends a DevTools command for an element. Turns errors about the element into errors for the
 * agent.
 */
export async function nodeCommand<Name extends CommandName>(
  context: ActionContext,
  ref: string,
  method: Name,
  ...parameters: CommandParameters<Name>
): Promise<CommandResult<Name>> {
  const { signal } = context;
  try {
    return await sendCommand(context, method, ...parameters);
  } catch (error) {
    if (error instanceof AgentBrowserError || signal.aborted) throw error;
    if (isNodeGone(error)) throw staleRef(ref);
    if (!NODE_HIDDEN.test(describeError(error))) throw error;
    throw new AgentBrowserError(
      'not-interactable',
      `element ${ref} is not visible on the page (it has no box to click). Call browser_snapshot; it may be hidden, collapsed or inside a closed menu.`,
    );
  }
}

/** Called on a text. Returns the element with a box around it that receives clicks. */
const ELEMENT_AROUND = `function () {
  const ignoresClicks = (node) =>
    node.getClientRects().length === 0 || getComputedStyle(node).pointerEvents === 'none';
  let node = this;
  do node = node.parentElement ?? node.getRootNode().host;
  while (node && ignoresClicks(node));
  return node;
}`;

/** Resolves the element, or the one that shows a text. */
export async function resolveElement(
  context: ActionContext,
  { ref, node }: ElementRef,
): Promise<ResolvedElement> {
  const executionContextId = await isolatedWorld(context);
  const parameters = { backendNodeId: node, executionContextId };
  const { object } = await nodeCommand(context, ref, 'DOM.resolveNode', parameters);
  const isText = object.className === 'Text';
  let { objectId } = object;
  if (isText && objectId !== undefined) {
    const call = { objectId, functionDeclaration: ELEMENT_AROUND };
    const { result } = await nodeCommand(context, ref, 'Runtime.callFunctionOn', call);
    objectId = result.objectId;
  }
  if (objectId === undefined) throw staleRef(ref);
  return { ref, node, objectId, isText };
}

/** Returns the ID for calling functions on the element. */
export async function objectIdOf(context: ActionContext, element: ElementRef): Promise<string> {
  return (await resolveElement(context, element)).objectId;
}

/**
 * Functions still work on an element that the page has removed. An action on it would change
 * nothing visible, and would be reported as a success.
 */
const onConnectedElement = (pageFunction: string) => `function (...values) {
  const { defaultView } = this.ownerDocument ?? this;
  if (!this.isConnected || !defaultView) return { gone: true };
  return { value: (${pageFunction}).apply(this, values) };
}`;

/** Calls a function on an element in the page and returns its result as plain data. */
export async function callOn(
  context: ActionContext,
  ref: string,
  objectId: string,
  pageFunction: string,
  values: readonly unknown[],
): Promise<unknown> {
  const parameters = { objectId, ...functionCall(onConnectedElement(pageFunction), values) };
  const response = await nodeCommand(context, ref, 'Runtime.callFunctionOn', parameters);
  if (response.exceptionDetails) {
    throw new AgentBrowserError(
      'not-interactable',
      `the page refused the action on element ${ref}. Call browser_snapshot and check the element.`,
    );
  }
  const outcome: unknown = response.result.value;
  if (!isRecord(outcome)) return undefined;
  if (outcome.gone === true) throw staleRef(ref);
  return outcome.value;
}

/**
 * Calls a function in the page. Returns the response of the DevTools command with the value or the
 * exception.
 */
export function callOnWindow(
  context: ActionContext,
  pageFunction: string,
  values: readonly unknown[],
): Promise<Protocol.Runtime.CallFunctionOnResponse> {
  return callInIsolatedWorld(context, functionCall(pageFunction, values));
}

/**
 * Returns parameters of "Runtime.callFunctionOn" for a function that returns plain data. Don't pass
 * null: commands sent by an extension lose all members that are null, so the page would get
 * undefined.
 */
export function functionCall(functionDeclaration: string, values: readonly unknown[]) {
  return {
    functionDeclaration,
    arguments: values.map((value) => ({ value })),
    returnByValue: true,
  };
}

/** Scrolls the element into view and returns the position of its content. */
export async function elementBox(
  context: ActionContext,
  { ref, node }: ElementRef,
): Promise<ElementBox> {
  const parameters = { backendNodeId: node };
  await nodeCommand(context, ref, 'DOM.scrollIntoViewIfNeeded', parameters);
  const { model } = await nodeCommand(context, ref, 'DOM.getBoxModel', parameters);
  const box = boxAround(model.content);
  if (box) return box;
  throw new AgentBrowserError(
    'not-interactable',
    `element ${ref} has no box to click. Call browser_snapshot; it may be hidden.`,
  );
}

/** Returns the bounding box of four corners, given as eight numbers. */
export function boxAround(quad: Protocol.DOM.Quad): ElementBox | undefined {
  if (quad.length !== 8) return undefined;
  const xs = quad.filter((_, index) => index % 2 === 0);
  const ys = quad.filter((_, index) => index % 2 === 1);
  const x = Math.min(...xs);
  const y = Math.min(...ys);
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}
