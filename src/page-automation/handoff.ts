import { isOneOf, isText } from '../common/records.ts';

export const AGENT_HANDOFF_REASONS = ['login', 'captcha', 'decision'] as const;
export type AgentHandoffReason = (typeof AGENT_HANDOFF_REASONS)[number];
export const MAX_HANDOFF_DETAILS_LENGTH = 300;

/** Something on a page that the agent asks the user to do. */
export interface AgentHandoff {
  readonly reason: AgentHandoffReason;
  readonly details?: string;
}

/** Returns undefined if the reason is invalid. Long details are cut. */
export function parseHandoffRequest(reason: unknown, details: unknown): AgentHandoff | undefined {
  if (!isAgentHandoffReason(reason)) return undefined;
  const text = isText(details) ? details.trim().slice(0, MAX_HANDOFF_DETAILS_LENGTH) : '';
  return { reason, ...(text && { details: text }) };
}

export function isAgentHandoffReason(value: unknown): value is AgentHandoffReason {
  return isOneOf(AGENT_HANDOFF_REASONS, value);
}
