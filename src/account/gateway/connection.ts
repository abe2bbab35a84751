import type { LoopbackConnection } from '../../common/loopback.ts';

export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

/** The gateway's word for each level that a model has; false when it has none. */
export type ReasoningEfforts = false | Readonly<Partial<Record<ThinkingLevel, string | null>>>;

/**
 * One gateway model as the harness is told of it, whole, as JSON. The keys are written in this
 * order, because two lists are compared by their text; those without a value are left out there.
 */
export interface ModelProfile {
  readonly id: string;
  readonly name?: string | undefined;
  readonly contextWindow?: number | undefined;
  readonly maxTokens?: number | undefined;
  readonly typicalTurnCredits?: number | undefined;
  readonly reasoningEfforts?: ReasoningEfforts | undefined;
  readonly input?: readonly ('text' | 'image')[] | undefined;
  readonly compat?: { readonly thinkingFormat: string } | undefined;
}

/** All that a harness learns of the gateway. The person's access token is never part of it. */
export interface GatewayBrokerConnection extends LoopbackConnection {
  readonly models: readonly ModelProfile[];
}
