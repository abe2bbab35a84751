import { pagePush, pageRequest } from '../../common/page-channel.ts';
import { isOneOf, isRecord, isText, nonEmptyText } from '../../common/records.ts';
import {
  type AgentHandoff,
  isAgentHandoffReason,
  MAX_HANDOFF_DETAILS_LENGTH,
} from '../../page-automation/handoff.ts';

/** The page shows a web view in this partition, at the lease's own address. */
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
  /** While the agent waits for the person to be done. */
  readonly handoff?: AgentHandoff;
}

/** Between the agent's page, which shows the tabs, and the service that works with them. */
export const AGENT_BROWSER_IPC = {
  /** The document can show tabs from now on. */
  host: pageRequest<[], void>('ravk-desktop:agent-browser-host', 'harness-page'),
  /** False for a tab that the document does not show. */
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
  const wanted = parseHandoff(handoff);
  return wanted && { ...tab, holder, handoff: wanted };
}

function parseHandoff(value: unknown): AgentHandoff | undefined {
  const { reason, details = '' } = Object(value);
  if (!isAgentHandoffReason(reason) || !isText(details)) return undefined;
  if (details.length > MAX_HANDOFF_DETAILS_LENGTH) return undefined;
  return { reason, ...(details && { details }) };
}
