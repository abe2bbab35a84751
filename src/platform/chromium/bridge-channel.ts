import type { Bounds } from '../platform.ts';

/**
 * What the process and the private world of a page say to each other, as plain data. The private
 * world is the only script of a page that can reach the process; the page's own world, where the
 * app's bridge script runs, speaks to it over a message port.
 */
export type PageMessage =
  | {
      readonly type: 'request';
      readonly id: number;
      readonly channel: string;
      readonly values: readonly unknown[];
    }
  /** Asks for the path of a file that the private world holds under that number. */
  | { readonly type: 'file'; readonly id: number }
  | { readonly type: 'focus'; readonly focused: boolean }
  /** Somebody types here, and should not be interrupted. */
  | { readonly type: 'typing'; readonly typing: boolean }
  | { readonly type: 'title'; readonly title: string }
  | { readonly type: 'wheel-zoom'; readonly larger: boolean }
  /** Thrown by a script of the page, and caught by nobody. */
  | { readonly type: 'error'; readonly text: string; readonly source: string }
  | { readonly type: 'controls'; readonly boxes: readonly Bounds[] };

export type ProcessMessage =
  | { readonly type: 'answer'; readonly id: number; readonly value: unknown }
  | { readonly type: 'refusal'; readonly id: number; readonly message: string }
  | { readonly type: 'push'; readonly channel: string; readonly values: readonly unknown[] };

/** The answer to the one request for which a page waits, before any script of its own. */
export interface PageBeginning {
  readonly address: string;
  readonly arguments: readonly string[];
  readonly initialData: unknown;
}

/** Given to the private world's script. */
export interface PrivateWorldOptions {
  /** Absent in a page that is none of the app's. */
  readonly bridge: PageBridgeWords | undefined;
  /** The window has no title bar, and is moved by the top of this page. */
  readonly movesWindow: boolean;
}

/** Words that only our two scripts know, and the page's own world only until the page begins. */
export interface PageBridgeWords {
  /** By which the process knows the one synchronous request. */
  readonly beginning: string;
  /** The name of the event that hands over the message port. */
  readonly handOver: string;
}
