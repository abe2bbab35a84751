import type { KeyPress } from '../../common/keys.ts';
import type { PressedKey } from '../menu/keys.ts';
import type { Bounds, EditAction, SystemName } from '../platform.ts';
import type { PlainPart } from './plain-data-reader.ts';

/**
 * Messages from a page to the process, as plain data. The private script is the only one in a page
 * that can reach the process. The app's bridge script runs in the page's own world, and talks to
 * the private script over a message port.
 */
export type PageMessage =
  | {
      readonly type: 'request';
      readonly id: number;
      readonly channel: string;
      readonly values: readonly unknown[];
    }
  /** Requests the path of a file that the private script holds under this number. */
  | { readonly type: 'file'; readonly id: number }
  | { readonly type: 'keyboard'; readonly report: KeyboardReport }
  /** The agent has copied a text in the page. */
  | { readonly type: 'copied'; readonly text: string }
  /** Blocked: the page tried to open another program, or to send a form to a new window. */
  | { readonly type: 'program' | 'form'; readonly address: string }
  | { readonly type: 'title'; readonly title: string }
  | { readonly type: 'wheel-zoom'; readonly larger: boolean }
  /** Uncaught error of a script in the page. */
  | { readonly type: 'error'; readonly text: string; readonly source: string }
  | { readonly type: 'controls'; readonly boxes: readonly Bounds[] }
  /** A keyboard shortcut that the page does not use. */
  | { readonly type: 'key'; readonly pressed: PressedKey }
  /** A keyboard shortcut of the app that the page never receives. */
  | { readonly type: 'shortcut'; readonly key: string }
  | { readonly type: 'context-menu'; readonly target: ContextTarget };

/** What a page reports about the user's keyboard. A frame reports for itself. */
export type KeyboardReport =
  /** The page itself, not a frame in it, has received or lost the focus. */
  | { readonly type: 'focus'; readonly focused: boolean }
  /** The page has received a click or a tap, of the user or of the agent. */
  | { readonly type: 'press' }
  /** The user has scrolled or zoomed with a finger, which also gives the page the focus. */
  | { readonly type: 'touch-scroll' }
  /** The page has received a key. */
  | { readonly type: 'key' }
  /** Repeated while the user types in the page, until they pause. */
  | { readonly type: 'typing'; readonly typing: boolean }
  | ({ readonly type: 'stray-key' } & InterceptedKey)
  /** The page was left. Reported by the process. */
  | { readonly type: 'gone' };

/** Key that the user has pressed while the agent had borrowed the keyboard. */
export interface InterceptedKey {
  readonly key: KeyPress;
  /** Physical key and its virtual key code, which `key` does not determine in all layouts. */
  readonly code: string;
  readonly keyCode: number;
  /** Time in milliseconds since 1970, to sort keys from several pages. */
  readonly at: number;
}

/** Element under a right click, if the page has no menu of its own for it. */
export interface ContextTarget {
  readonly link: string | undefined;
  /** True for a selection that is neither blank nor in a password field. */
  readonly hasSelection: boolean;
  /** Position of a picture under the pointer, relative to the page. */
  readonly image: { readonly x: number; readonly y: number } | undefined;
  readonly editable: boolean;
  readonly can: Readonly<Record<EditAction, boolean>>;
  /** Position of the pointer in the page, in device pixels. */
  readonly x: number;
  readonly y: number;
}

/** Messages from the process to a page. */
export type ProcessMessage =
  | { readonly type: 'response'; readonly id: number; readonly value: unknown }
  | { readonly type: 'refusal'; readonly id: number; readonly message: string }
  | { readonly type: 'push'; readonly channel: string; readonly values: readonly unknown[] };

/**
 * Part of a message from the private script to the page's own world. Parts of several messages can
 * mix.
 */
export interface MessagePart extends PlainPart {
  readonly message: number;
}

/** Data that a page receives before its own scripts run. */
export interface PageStartData {
  readonly address: string;
  readonly arguments: readonly string[];
  readonly initialData: unknown;
}

/** Options of the private script. */
export interface PrivateWorldOptions {
  /** Absent in web pages, and in frames with a process of their own. */
  readonly bridge: PageBridgeSecrets | undefined;
  /**
   * True in a page of the app and its frames, where keys and clicks may be commands for the app.
   */
  readonly isAppPage: boolean;
  /** True if the window has no title bar, so that the user moves it by the top of this page. */
  readonly movesWindow: boolean;
  readonly shortcuts: Shortcuts | undefined;
}

/** Keys that never reach the page while only the system's command key is held. */
export interface Shortcuts {
  /** System that decides the command key. */
  readonly system: SystemName;
  readonly keys: readonly string[];
}

/** Random texts for the app's two scripts. The page's own scripts never see them. */
export interface PageBridgeSecrets {
  /** Text of the dialog by which a page requests its start data. */
  readonly startRequest: string;
  /** Name of the event that passes the message port to the private script. */
  readonly handOver: string;
}
