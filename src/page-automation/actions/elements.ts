import { describeError } from '../../common/errors.ts';
import { isFiniteNumber, isRecord, nonEmptyText } from '../../common/records.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { callInIsolatedWorld, isolatedWorld } from './isolated-world.ts';
import type { ActionArguments, PageTab } from './page-host.ts';
import { type ActionContext, sendCommand } from './page-host.ts';
import { badRequest } from './refusals.ts';

/** An element that the agent names, and the browser's own id of it. */
export interface ElementRef {
  readonly ref: string;
  readonly node: number;
}

/** An element that the page's own functions can be called on. */
export interface ResolvedElement extends ElementRef {
  readonly objectId: string;
}

/** In CSS pixels, from the top left of what the page shows. */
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

/** The browser's way to say that an element has left the page. */
export function isNodeGone(error: unknown): boolean {
  return NODE_GONE.test(describeError(error));
}

/** A command on an element. What the browser has against the element, the agent is told in its words. */
export async function nodeCommand(
  context: ActionContext,
  ref: string,
  method: string,
  parameters: object,
): Promise<Readonly<Record<string, unknown>>> {
  const { signal } = context;
  try {
    return await sendCommand(context, method, parameters);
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

/** The id by which page functions can be called on the element. */
export async function objectIdOf(
  context: ActionContext,
  { ref, node }: ElementRef,
): Promise<string> {
  const executionContextId = await isolatedWorld(context);
  const parameters = { backendNodeId: node, executionContextId };
  const { object } = await nodeCommand(context, ref, 'DOM.resolveNode', parameters);
  const objectId = objectIdIn(object);
  if (objectId === undefined) throw staleRef(ref);
  return objectId;
}

export async function resolveElement(
  context: ActionContext,
  element: ElementRef,
): Promise<ResolvedElement> {
  return { ...element, objectId: await objectIdOf(context, element) };
}

/**
 * An element that the page has replaced still answers for a while. What is done to it there would
 * change nothing that anybody sees, and be told as a success.
 */
const onShownElement = (pageFunction: string) => `function (...values) {
  const { defaultView } = this.ownerDocument ?? this;
  if (!this.isConnected || !defaultView) return { gone: true };
  return { value: (${pageFunction}).apply(this, values) };
}`;

/** The page function's answer, as plain data. */
export async function callOn(
  context: ActionContext,
  ref: string,
  objectId: string,
  pageFunction: string,
  values: readonly unknown[],
): Promise<unknown> {
  const parameters = { objectId, ...functionCall(onShownElement(pageFunction), values) };
  const answer = await nodeCommand(context, ref, 'Runtime.callFunctionOn', parameters);
  if (answer.exceptionDetails) {
    throw new AgentBrowserError(
      'not-interactable',
      `the page refused the action on element ${ref}. Call browser_snapshot and check the element.`,
    );
  }
  const outcome = isRecord(answer.result) ? answer.result.value : undefined;
  if (!isRecord(outcome)) return undefined;
  if (outcome.gone === true) throw staleRef(ref);
  return outcome.value;
}

/** Answers what the browser does; the value and the exception in it are the caller's to read. */
export function callOnWindow(
  context: ActionContext,
  pageFunction: string,
  values: readonly unknown[],
): Promise<Readonly<Record<string, unknown>>> {
  return callInIsolatedWorld(context, functionCall(pageFunction, values));
}

/**
 * What "Runtime.callFunctionOn" takes for a function whose answer is plain data. A value that is not there
 * is undefined in the page: what an extension sends loses its members that are null on the way.
 */
export function functionCall(functionDeclaration: string, values: readonly unknown[]) {
  return {
    functionDeclaration,
    arguments: values.map((value) => ({ value })),
    returnByValue: true,
  };
}

export function objectIdIn(remoteObject: unknown): string | undefined {
  return isRecord(remoteObject) ? nonEmptyText(remoteObject.objectId) : undefined;
}

/** Where its content is, once it has been scrolled into view. */
export async function elementBox(
  context: ActionContext,
  { ref, node }: ElementRef,
): Promise<ElementBox> {
  const parameters = { backendNodeId: node };
  await nodeCommand(context, ref, 'DOM.scrollIntoViewIfNeeded', parameters);
  const { model } = await nodeCommand(context, ref, 'DOM.getBoxModel', parameters);
  const box = isRecord(model) ? boxAround(model.content) : undefined;
  if (box) return box;
  throw new AgentBrowserError(
    'not-interactable',
    `element ${ref} has no box to click. Call browser_snapshot; it may be hidden.`,
  );
}

/** The smallest upright box around four corners, each of them two numbers. */
export function boxAround(quad: unknown): ElementBox | undefined {
  const numbers = Array.isArray(quad) ? quad.filter(isFiniteNumber) : [];
  if (numbers.length !== 8) return undefined;
  const across = numbers.filter((_, index) => index % 2 === 0);
  const down = numbers.filter((_, index) => index % 2 === 1);
  const x = Math.min(...across);
  const y = Math.min(...down);
  return { x, y, width: Math.max(...across) - x, height: Math.max(...down) - y };
}
