import type { PressedKey } from '../menu/keys.ts';
import type { MenuRow } from '../menu/menus.ts';
import type { Bounds, GuestPosition, MessageOptions, Size, WindowColors } from '../platform.ts';
import type { InterceptedKey } from './bridge-channel.ts';

/**
 * What the process and the outer page say to each other. The outer page fills the window: it holds
 * the views of pages, and whatever belongs to the window and not to a page.
 */
export interface OuterPageOptions {
  /** Of the window. */
  readonly name: string;
  /** A title bar of its own above the page; without one the page fills the window. */
  readonly titleBar: boolean;
  /** Opens the application's menu. */
  readonly menuButton: boolean;
}

export interface Placement {
  readonly width: number;
  readonly height: number;
  readonly position: { readonly x: number; readonly y: number } | undefined;
  readonly minimumWidth: number;
  readonly minimumHeight: number;
}

export interface NewView {
  /** The address under which it first appears, by which it is found. */
  readonly id: string;
  readonly partition: string;
  readonly place: ViewPosition;
  /** A stranger's page has the browser's own ground, where it draws none. */
  readonly isUntrusted?: boolean;
}

/** The page fills the window below its title bar, and bounds are measured from its top left. */
export type ViewPosition =
  | { readonly layer: 'page' }
  | { readonly layer: 'over'; readonly bounds: Bounds }
  /** Below whatever lies over the page, and seen in these parts of its bounds alone. */
  | ({ readonly layer: 'in' } & GuestPosition)
  /** Unseen, yet as large as the page or as before: only so it is drawn, and can be pictured. */
  | { readonly layer: 'behind'; readonly bounds?: Bounds };

/** What a page tells or asks the person by itself, and waits until that is answered. */
export interface PageDialog {
  readonly message: MessageOptions;
  /** What stands there first; absent without a field for a text. */
  readonly field: string | undefined;
  readonly takesKeyboard: boolean;
}

export interface OuterOperations {
  /** Gives the page the size that the window will have when it appears. */
  prepare(placement: Placement): void;
  /** Brings the window, which has its size by now, to its place on the screen. */
  appear(): Promise<void>;
  /** Has the window's state told once more. */
  tellWindow(): void;
  setColors(look: WindowColors): void;
  openView(view: NewView): void;
  /** Where the page has controls, which the window is not moved by; in device pixels. */
  setPageControls(boxes: readonly Bounds[]): void;
  showMessage(options: MessageOptions): Promise<number>;
  /** Answers the row that was chosen, and null when the menu was closed. */
  showMenu(rows: readonly MenuRow[], place: MenuPosition): Promise<number | null>;
  /** In a window that is there for the message and nothing else. */
  showMessageAlone(options: MessageOptions, look: WindowColors): Promise<number>;
  workAreas(): Promise<readonly Bounds[]>;
}

/** Below the menu's button, or at a place of the page in device pixels. */
export type MenuPosition = 'button' | { readonly x: number; readonly y: number };

/** What the outer page does with one of its views. */
export interface ViewOperations {
  place(place: ViewPosition): void;
  /** Of all views in the partition that show the same host. */
  setZoom(factor: number): Promise<void>;
  /** Keeps the cookies of a server on this computer from all others there: a cookie knows no port. */
  keepCookies(origin: string): void;
  focus(): void;
  /** By the protocol's own command the window would be loaded anew, and so closed. */
  reload(): void;
  /** It has the keyboard, which the browser tells nobody else; by a person's click, if it was one. */
  tookKeyboard(byClick: boolean): void;
  /** Gives it the keyboard for a moment; false when something holds that, as an open message does. */
  borrowFocus(): boolean;
  returnFocus(): void;
  answerPermission(question: number, allowed: boolean): void;
  /** False when no person works with the view now. Else a "dialog" event brings the answer. */
  showDialog(dialog: PageDialog): boolean;
  /** Without an answer. */
  closeDialog(): void;
  /** The same, and until the next page is there the person is shown no other. */
  leavePage(): void;
  /** Answered when all that was told of the view before has arrived. */
  catchUp(): void;
  close(): void;
}

export type OuterWindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type OuterEvent =
  | {
      readonly type: 'window';
      readonly state: OuterWindowState;
      /** Absent before the window has appeared, and while it is minimised. */
      readonly bounds: Bounds | undefined;
      /** Of the page in it. */
      readonly contentSize: Size;
    }
  /** The outer page itself has the keyboard, not a view in it. */
  | { readonly type: 'focus'; readonly focused: boolean }
  /** Told first of all, when the outer page stands. */
  | { readonly type: 'system-theme'; readonly dark: boolean }
  /** Somebody types in the outer page, or has paused. */
  | { readonly type: 'typing'; readonly typing: boolean }
  /** Pressed while none of the views had the keyboard. */
  | ({ readonly type: 'stray-key' } & InterceptedKey)
  /** A command by the keyboard, from the dialog of a page. */
  | { readonly type: 'key'; readonly pressed: PressedKey }
  /** The person wants the application's menu. */
  | { readonly type: 'menu' }
  | { readonly type: 'work-areas'; readonly areas: readonly Bounds[] }
  | { readonly type: 'view'; readonly id: string; readonly event: ViewEvent };

export type ViewEvent =
  /** No button: the person cannot answer any more. */
  | { readonly type: 'dialog'; readonly button: number | undefined; readonly text: string }
  | { readonly type: 'new-window'; readonly address: string }
  | {
      readonly type: 'permission';
      readonly question: number;
      readonly permission: string;
      readonly address: string;
    }
  | {
      readonly type: 'refusal';
      readonly address: string;
      readonly resource: string;
      readonly reason: string;
    };

/** The outer page is ours alone, and its script keeps to the type. */
export function parseOuterEvent(text: string): OuterEvent {
  return JSON.parse(text) as OuterEvent;
}
