export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

/**
 * One gateway model as the harness is told of it, whole, as JSON. The keys are written in this
 * order, because two lists are compared by their text.
 */
export interface ModelProfile {
  readonly id: string;
  readonly name?: string;
  readonly contextWindow?: number;
  readonly maxTokens?: number;
  readonly typicalTurnCredits?: number;
  /** False: the model has none. */
  readonly reasoningEfforts?: false | Readonly<Partial<Record<ThinkingLevel, string | null>>>;
  readonly input?: readonly ('text' | 'image')[];
  readonly compat?: { readonly thinkingFormat: string };
}

/** All that a harness learns of the gateway. The person's access token is never part of it. */
export interface GatewayBrokerConnection {
  readonly port: number;
  readonly localToken: string;
  readonly models: readonly ModelProfile[];
}
