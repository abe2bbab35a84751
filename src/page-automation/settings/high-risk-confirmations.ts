import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { ConfirmationTarget, HighRiskReason } from './high-risk-judgement.ts';

/** The one act that a confirmation is for. */
export interface ConfirmationSubject {
  readonly sessionId: string;
  readonly action: string;
  readonly host: string;
  /** The element itself, not only its number in one snapshot, and the key that is pressed there. */
  readonly target: string;
}

/** What the person is asked. */
export interface ConfirmationRequest {
  readonly id: string;
  readonly sessionId: string;
  readonly action: string;
  readonly host: string;
  readonly target: ConfirmationTarget;
  readonly reasons: readonly HighRiskReason[];
  /** What the agent says that the act will do. */
  readonly impact?: string;
  /** In milliseconds since 1970. */
  readonly expiresAt: number;
}

const DEFAULT_TTL_MS = 15 * 60_000;
const MAX_OPEN_PER_SESSION = 16;
export const MAX_IMPACT_LENGTH = 300;

interface OpenRequest {
  readonly subject: ConfirmationSubject;
  readonly expiresAt: number;
}

/** A person's word for one act, which is good once and for that act alone. */
export class HighRiskConfirmations {
  /** By id, the oldest first. */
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

  /** Whether the act may be done now. It may not be done by the same word again. */
  consume(id: unknown, subject: ConfirmationSubject): boolean {
    this.prune();
    if (typeof id !== 'string' || !isDeepStrictEqual(this.#open.get(id)?.subject, subject)) {
      return false;
    }
    return this.#open.delete(id);
  }

  /** The conversation has ended. */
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
