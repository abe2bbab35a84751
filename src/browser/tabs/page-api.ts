import { pagePush, pageRequest } from '../../common/page-channel.ts';
import { isOneOf, isRecord, isText, nonEmptyText } from '../../common/records.ts';
import {
  type AgentHandoff,
  isAgentHandoffReason,
  MAX_HANDOFF_DETAILS_LENGTH,
} from '../../page-automation/handoff.ts';

/** Asks the page to show a web view with this partition and the lease's bootstrap address. */
export interface AgentTabOpen {
  readonly lease: string;
  readonly partition: string;
  readonly sessionId: string;
}

export interface AgentTabClose {
  readonly lease: string;
}

export const TAB_HOLDERS = ['agent', 'user'] as const;
export type TabHolder = (typeof TAB_HOLDERS)[number];

export interface AgentTabLock {
  readonly lease: string;
  readonly holder: TabHolder;
  /** Present while the agent waits for the user to do something in the tab. */
  readonly handoff?: AgentHandoff;
}

/**
 * Requests and pushes between the agent's page, which shows the agent's tabs, and
 * `AgentTabService`.
 */
export const AGENT_BROWSER_IPC = {
  /** Sent when the document can show tabs. */
  host: pageRequest<[], void>('ravk-desktop:agent-browser-host', 'harness-page'),
  /** Returns false if the document does not show that tab. */
  takeOver: pageRequest<[tab: AgentTabClose], boolean>(
    'ravk-desktop:agent-browser-take-over',
    'harness-page',
    1,
  ),
  giveBack: pageRequest<[tab: AgentTabClose], boolean>(
    'ravk-desktop:agent-browser-give-back',
    'harness-page',
    1,
  ),
  open: pagePush<[tab: AgentTabOpen]>('ravk-desktop:agent-browser-open'),
  close: pagePush<[tab: AgentTabClose]>('ravk-desktop:agent-browser-close'),
  lock: pagePush<[lock: AgentTabLock]>('ravk-desktop:agent-browser-lock'),
} as const;

export function parseAgentTabClose(value: unknown): AgentTabClose | undefined {
  const lease = nonEmptyText(isRecord(value) ? value.lease : undefined);
  return lease === undefined ? undefined : { lease };
}

export function parseAgentTabOpen(value: unknown): AgentTabOpen | undefined {
  if (!isRecord(value)) return undefined;
  const lease = nonEmptyText(value.lease);
  const partition = nonEmptyText(value.partition);
  const sessionId = nonEmptyText(value.sessionId);
  if (lease === undefined || partition === undefined || sessionId === undefined) return undefined;
  return { lease, partition, sessionId };
}

export function parseAgentTabLock(value: unknown): AgentTabLock | undefined {
  const tab = parseAgentTabClose(value);
  const { holder, handoff } = Object(value);
  if (!tab || !isOneOf(TAB_HOLDERS, holder)) return undefined;
  if (handoff === undefined) return { ...tab, holder };
  const parsedHandoff = parseHandoff(handoff);
  return parsedHandoff && { ...tab, holder, handoff: parsedHandoff };
}

function parseHandoff(value: unknown): AgentHandoff | undefined {
  const { reason, details = '' } = Object(value);
  if (!isAgentHandoffReason(reason) || !isText(details)) return undefined;
  if (details.length > MAX_HANDOFF_DETAILS_LENGTH) return undefined;
  return { reason, ...(details && { details }) };
}
