import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { ConfirmationTarget, HighRiskReason } from './high-risk-judgement.ts';

/** The single action that a confirmation is valid for. */
export interface ConfirmationSubject {
  readonly sessionId: string;
  readonly action: string;
  readonly host: string;
  /** Identifies the element, its visible texts and the pressed key: see `confirmationTargetOf`. */
  readonly target: string;
}

/** A question for the user about one high-risk action. */
export interface ConfirmationRequest {
  readonly id: string;
  readonly sessionId: string;
  readonly action: string;
  readonly host: string;
  readonly target: ConfirmationTarget;
  readonly reasons: readonly HighRiskReason[];
  /** The effect of the action, in the agent's words. */
  readonly impact?: string;
  /** Time in milliseconds since 1970. */
  readonly expiresAt: number;
}

const DEFAULT_TTL_MS = 15 * 60_000;
const MAX_OPEN_PER_SESSION = 16;
export const MAX_IMPACT_LENGTH = 300;

interface OpenRequest {
  readonly subject: ConfirmationSubject;
  readonly expiresAt: number;
}

/** Issues and checks confirmations by the user. Each is valid once, for a single action. */
export class HighRiskConfirmations {
  /** Maps IDs to open requests, the oldest first. */
  readonly #open = new Map<string, OpenRequest>();

  issue(
    subject: ConfirmationSubject,
    { role, name, ref }: ConfirmationTarget,
    reasons: readonly HighRiskReason[],
    impact?: string,
  ): ConfirmationRequest {
    this.prune();
    const { sessionId, action, host } = subject;
    const own = [...this.#open].filter(([, open]) => open.subject.sessionId === sessionId);
    for (const [id] of own.slice(0, 1 - MAX_OPEN_PER_SESSION)) this.#open.delete(id);

    const id = randomUUID();
    const expiresAt = Date.now() + DEFAULT_TTL_MS;
    this.#open.set(id, { subject, expiresAt });
    return {
      id,
      sessionId,
      action,
      host,
      target: { role, name, ...(ref !== undefined && { ref }) },
      reasons: [...reasons],
      ...(impact && { impact: impact.slice(0, MAX_IMPACT_LENGTH) }),
      expiresAt,
    };
  }

  /** Returns true if the user has confirmed this action. A confirmation can be used once. */
  consume(id: unknown, subject: ConfirmationSubject): boolean {
    this.prune();
    if (typeof id !== 'string' || !isDeepStrictEqual(this.#open.get(id)?.subject, subject)) {
      return false;
    }
    return this.#open.delete(id);
  }

  /** Call when the conversation has ended. */
  forget(sessionId: string): void {
    this.#dropWhere((open) => open.subject.sessionId === sessionId);
  }

  prune(): void {
    const now = Date.now();
    this.#dropWhere(({ expiresAt }) => expiresAt <= now);
  }

  #dropWhere(gone: (open: OpenRequest) => boolean): void {
    for (const [id, open] of this.#open) if (gone(open)) this.#open.delete(id);
  }
}
