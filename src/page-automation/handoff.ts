import { isOneOf, isText } from '../common/records.ts';

export const AGENT_HANDOFF_REASONS = ['login', 'captcha', 'decision'] as const;
export type AgentHandoffReason = (typeof AGENT_HANDOFF_REASONS)[number];
export const MAX_HANDOFF_DETAILS_LENGTH = 300;

/** What the agent cannot do itself on a page. */
export interface AgentHandoff {
  readonly reason: AgentHandoffReason;
  readonly details?: string;
}

/** What the agent asks of the person. */
export function parseHandoffRequest(reason: unknown, details: unknown): AgentHandoff | undefined {
  if (!isAgentHandoffReason(reason)) return undefined;
  const told = isText(details) ? details.trim().slice(0, MAX_HANDOFF_DETAILS_LENGTH) : '';
  return { reason, ...(told && { details: told }) };
}

export function isAgentHandoffReason(value: unknown): value is AgentHandoffReason {
  return isOneOf(AGENT_HANDOFF_REASONS, value);
}
