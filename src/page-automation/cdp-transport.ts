import type { Unsubscribe } from '../common/signal.ts';

/** A page that can be driven over the DevTools protocol. */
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

/** The way to a browser's pages, whichever browser it is. A signal that has fired sends nothing. */
export interface CdpTransport {
  /** Those that it can drive now. */
  targets(signal?: AbortSignal): Promise<readonly CdpTarget[]>;
  isAttached(targetId: string): boolean;
  attach(targetId: string, signal?: AbortSignal): Promise<void>;
  /** Never fails for a page that is gone. */
  detach(targetId: string): Promise<void>;
  /** The caller bounds the wait: a command that is on its way is not taken back. */
  send(
    targetId: string,
    method: string,
    parameters?: object,
    signal?: AbortSignal,
  ): Promise<Readonly<Record<string, unknown>>>;
  subscribe(listener: (event: CdpEvent) => void): Unsubscribe;
}
