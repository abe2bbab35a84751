import type { Protocol } from 'devtools-protocol';
import { type ActionContext, sendCommand } from './actions/page-host.ts';

export type CapturedDom = Protocol.DOMSnapshot.CaptureSnapshotResponse;

/** Names of the captured styles. The browser lists the values of each node in this order. */
export const CAPTURED_STYLES = ['cursor', 'pointer-events'] as const;

/** Returns all nodes of the page, also those that its scripts cannot access. */
export function captureDom(context: ActionContext): Promise<CapturedDom> {
  const options = { computedStyles: [...CAPTURED_STYLES] };
  return sendCommand(context, 'DOMSnapshot.captureSnapshot', options);
}
