import type { Deadline } from '../common/deadline.ts';
import type { Unsubscribe } from '../common/signal.ts';

/** A page that can be controlled with the DevTools protocol. */
export interface CdpTarget {
  readonly targetId: string;
  readonly url: string;
  readonly title: string;
}

export type CdpEvent =
  | {
      readonly kind: 'event';
      readonly targetId: string;
      readonly method: string;
      readonly params: unknown;
    }
  | { readonly kind: 'detached'; readonly targetId: string; readonly reason: string };

/**
 * Sends DevTools commands to the pages of a browser. Nothing is sent if the signal has already
 * fired.
 */
export interface CdpTransport {
  /** Returns the pages that can be controlled now. */
  targets(signal?: AbortSignal): Promise<readonly CdpTarget[]>;
  isAttached(targetId: string): boolean;
  attach(targetId: string, signal?: AbortSignal): Promise<void>;
  /** Resolves also if the page is gone. */
  detach(targetId: string): Promise<void>;
  /** Sends a command. A command that was sent cannot be cancelled. */
  send(
    targetId: string,
    method: string,
    parameters?: object,
    deadline?: Deadline,
  ): Promise<Readonly<Record<string, unknown>>>;
  subscribe(listener: (event: CdpEvent) => void): Unsubscribe;
}
