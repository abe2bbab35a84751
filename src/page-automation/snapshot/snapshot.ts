import type { Protocol } from 'devtools-protocol';
import { staleRef } from '../actions/elements.ts';
import { currentDocument } from '../actions/isolated-world.ts';
import type { ActionArguments, PageInfo, PageTab } from '../actions/page-host.ts';
import { type ActionContext, sendCommand } from '../actions/page-host.ts';
import { badRequest } from '../actions/refusals.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { captureDom } from '../capture-dom.ts';
import { findSecrets } from '../secrets/find-secrets.ts';
import { findClickableParts } from './clickable-parts.ts';
import { type FormattedSnapshot, formatAgentSnapshot } from './outline.ts';
import {
  formatSnapshotCursor,
  isCursorPlaceholder,
  paginateSnapshot,
  parseSnapshotCursor,
  type SnapshotCursor,
  snapshotFingerprint,
} from './pagination.ts';

export interface SnapshotResult extends PageInfo {
  /** The requested part of the outline. */
  readonly snapshot: string;
  readonly part: number;
  readonly parts: number;
  /** Ref of the element to which the outline is limited. */
  readonly ref?: string;
  /** Cursor for the next part, if there is one. */
  readonly cursor?: string;
}

export const AGENT_SNAPSHOT_ACTIONS = { snapshot };

/** Returns an outline of the page with refs, which other actions accept. */
async function snapshot(context: ActionContext, args: ActionArguments): Promise<SnapshotResult> {
  const { host, tab } = context;
  const { ref, cursor, scope } = readArguments(tab, args);
  const { text, refs, found } = await readOutline(context, scope);
  if (!found) {
    if (cursor) throw staleCursor();
    tab.refs = refs;
    throw new AgentBrowserError(
      'stale-ref',
      `element ${ref} is no longer on the page. Call browser_snapshot and use a ref from it.`,
    );
  }

  const fingerprint = snapshotFingerprint(text, host.snapshotMaxChars, scope);
  const parts = paginateSnapshot(text, host.snapshotMaxChars);
  const part = cursor?.part ?? 1;
  const requestedPart = parts[part - 1];
  if (requestedPart === undefined || (cursor && cursor.fingerprint !== fingerprint))
    throw staleCursor();

  tab.refs = refs;
  // The ref that the agent passed can belong to another element in the new outline.
  const [scopeRef] = [...refs].find(([, node]) => node === scope) ?? [];
  return {
    ...host.pageInfo(tab),
    snapshot: requestedPart,
    part,
    parts: parts.length,
    ...(scopeRef && { ref: scopeRef }),
    ...(part < parts.length && {
      cursor: formatSnapshotCursor({ fingerprint, part: part + 1, scope }),
    }),
  };
}

/** Returns the page's outline, without the content of other sites' frames and of PDF files. */
export async function readOutline(
  context: ActionContext,
  scope?: number,
): Promise<FormattedSnapshot> {
  const { clicksByCoordinates } = context.host;
  const pdf = await pdfNote(context);
  if (pdf !== undefined) return { text: `- text: "${pdf}"`, refs: new Map(), found: true };
  const read = (await readNodes(context)) ?? (await readNodes(context));
  if (!read) {
    throw new AgentBrowserError(
      'unavailable',
      'the page changed while it was read, so nothing was returned. Call browser_snapshot again.',
    );
  }
  const advice = clicksByCoordinates
    ? 'take a screenshot and click by coordinates'
    : 'call browser_look to see it';
  const frameNote = `content not listed: ${advice}`;
  context.tab.clickableParts = read.clickableParts;
  return formatAgentSnapshot(read.nodes, { ...read, scope, frameNote });
}

/** Returns undefined if another page has replaced this one meanwhile. */
async function readNodes(context: ActionContext) {
  const { frameTree } = await sendCommand(context, 'Page.getFrameTree');
  await sendCommand(context, 'Accessibility.enable');
  const readFrame = (frameId: string) =>
    // The page may have removed the frame meanwhile.
    sendCommand(context, 'Accessibility.getFullAXTree', { frameId }).catch(() => ({ nodes: [] }));
  // The browser answers in this order, so the capture contains the secrets of all trees.
  const [trees, dom] = await Promise.all([
    Promise.all([
      sendCommand(context, 'Accessibility.getFullAXTree'),
      ...framesIn(frameTree).map(readFrame),
    ]),
    captureDom(context),
  ]);
  const secrets = await findSecrets(context, dom);
  // The secrets of the next page say nothing about the texts of this one.
  const { loaderId } = await currentDocument(context);
  if (!secrets || loaderId !== frameTree.frame.loaderId) return undefined;
  const nodes = trees.flatMap((tree) => tree.nodes);
  return { nodes, secrets, clickableParts: findClickableParts(dom) };
}

/** Returns the IDs of all frames in a page, also nested ones. */
function framesIn({ childFrames = [] }: Protocol.Page.FrameTree): readonly string[] {
  return childFrames.flatMap((child) => [child.frame.id, ...framesIn(child)]);
}

/** Returns a note that replaces the page's text if the page is a PDF file. */
export async function pdfNote(context: ActionContext): Promise<string | undefined> {
  const { frameTree } = await sendCommand(context, 'Page.getFrameTree');
  if (frameTree.frame.mimeType !== 'application/pdf') return undefined;
  return `This is a PDF${context.host.clicksByCoordinates ? ': take a screenshot' : ''}`;
}

interface SnapshotRequest {
  readonly ref: string | undefined;
  readonly cursor: SnapshotCursor | undefined;
  readonly scope: number | undefined;
}

function readArguments(tab: PageTab, args: ActionArguments): SnapshotRequest {
  const { ref } = args;
  if (ref !== undefined && (typeof ref !== 'string' || ref === '')) {
    throw badRequest('ref must be an element ref from the latest browser_snapshot, such as e14');
  }
  const cursor = readCursor(args.cursor);
  if (ref === undefined) return { ref, cursor, scope: cursor?.scope };
  const scope = tab.refs.get(ref);
  if (scope === undefined) throw staleRef(ref);
  if (cursor && cursor.scope !== scope) {
    throw badRequest(
      'that cursor continues a different read; pass the cursor alone, or a ref alone to start reading that element',
    );
  }
  return { ref, cursor, scope };
}

function readCursor(value: unknown): SnapshotCursor | undefined {
  if (value === undefined || isCursorPlaceholder(value)) return undefined;
  if (typeof value !== 'string') {
    throw badRequest('cursor must be the cursor text a previous browser_snapshot returned');
  }
  const cursor = parseSnapshotCursor(value);
  if (cursor) return cursor;
  throw badRequest(
    'cursor is not one browser_snapshot returned; copy it exactly, or call browser_snapshot without a cursor to start over',
  );
}

function staleCursor(): AgentBrowserError {
  return new AgentBrowserError(
    'stale-cursor',
    'the page changed since that part was read, so the cursor no longer fits it. Call browser_snapshot again without a cursor (with the same ref, if you read a subtree) and read from part 1.',
  );
}
