import type { KeyPress } from '../../common/keys.ts';
import type { PressedKey } from '../menu/keys.ts';
import type { Bounds, EditAction, SystemName } from '../platform.ts';
import type { PlainPart } from './plain-data-reader.ts';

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
  /** Somebody has pressed the mouse, which gives the page the keyboard. */
  | { readonly type: 'press' }
  /** Somebody types here, and should not be interrupted. */
  | { readonly type: 'typing'; readonly typing: boolean }
  | ({ readonly type: 'stray-key' } & InterceptedKey)
  /** By a program that works with the page. */
  | { readonly type: 'copied'; readonly text: string }
  /** The page wanted to open what needs another program, or to send a form to a new window. */
  | { readonly type: 'program' | 'form'; readonly address: string }
  | { readonly type: 'title'; readonly title: string }
  | { readonly type: 'wheel-zoom'; readonly larger: boolean }
  /** Thrown by a script of the page, and caught by nobody. */
  | { readonly type: 'error'; readonly text: string; readonly source: string }
  | { readonly type: 'controls'; readonly boxes: readonly Bounds[] }
  /** A command by the keyboard that the page has no use for. */
  | { readonly type: 'key'; readonly pressed: PressedKey }
  /** One that is the app's before it is the page's. */
  | { readonly type: 'shortcut'; readonly key: string }
  | { readonly type: 'context-menu'; readonly target: ContextTarget };

/** Pressed by a person while the program had the keyboard for an input of its own. */
export interface InterceptedKey {
  readonly key: KeyPress;
  /** In milliseconds since 1970, by which keys from several pages get their order. */
  readonly at: number;
}

/** Under the pointer, when the page has no menu of its own for it. */
export interface ContextTarget {
  readonly link: string | undefined;
  /** More than blanks, and no secret. */
  readonly hasSelection: boolean;
  /** Where in the page there is a picture. */
  readonly image: { readonly x: number; readonly y: number } | undefined;
  readonly editable: boolean;
  readonly can: Readonly<Record<EditAction, boolean>>;
  /** Of the pointer, from the top left of the page, in device pixels. */
  readonly x: number;
  readonly y: number;
}

export type ProcessMessage =
  | { readonly type: 'answer'; readonly id: number; readonly value: unknown }
  | { readonly type: 'refusal'; readonly id: number; readonly message: string }
  | { readonly type: 'push'; readonly channel: string; readonly values: readonly unknown[] };

/** As the private world passes a message on to the page's own. Several can be on their way. */
export interface MessagePart extends PlainPart {
  readonly message: number;
}

/** The answer to the one request for which a page waits, before any script of its own. */
export interface PageStartData {
  readonly address: string;
  readonly arguments: readonly string[];
  readonly initialData: unknown;
}

/** Given to the private world's script. */
export interface PrivateWorldOptions {
  /** Absent in a page that is none of the app's, and in every frame with a process of its own. */
  readonly bridge: PageBridgeSecrets | undefined;
  /** What the person presses and clicks in a page of the app, or in a frame there, may be for the app. */
  readonly isAppPage: boolean;
  /** The window has no title bar, and is moved by the top of this page. */
  readonly movesWindow: boolean;
  readonly shortcuts: Shortcuts | undefined;
}

/** Keys that never reach the page while the command key is held, and no other with it. */
export interface Shortcuts {
  /** Whose command key. */
  readonly system: SystemName;
  readonly keys: readonly string[];
}

/** Words that only our two scripts know, and the page's own world only until the page begins. */
export interface PageBridgeSecrets {
  /** By which the process knows the one synchronous request. */
  readonly startRequest: string;
  /** The name of the event that hands over the message port. */
  readonly handOver: string;
}
