import type { LoopbackConnection } from '../../common/loopback.ts';

export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

/** The gateway's name for each level that the model supports. False if it supports none. */
export type ReasoningEfforts = false | Readonly<Partial<Record<ThinkingLevel, string | null>>>;

/**
 * A gateway model as the harness gets it, in JSON. Keep the order of the keys, because two lists
 * are compared by their text.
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

/**
 * Address, token and models that a harness gets for the gateway. Never contains the user's access
 * token.
 */
export interface GatewayBrokerConnection extends LoopbackConnection {
  readonly models: readonly ModelProfile[];
}
