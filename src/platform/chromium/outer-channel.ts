import type { PressedKey } from '../menu/keys.ts';
import type { MenuRow } from '../menu/menus.ts';
import type { Bounds, GuestPosition, MessageOptions, Size, WindowColors } from '../platform.ts';
import type { InterceptedKey } from './bridge-channel.ts';

/**
 * Options of the outer page. That page fills the window and contains the views of all other pages,
 * the title bar, menus and messages.
 */
export interface OuterPageOptions {
  /** Title of the window. */
  readonly name: string;
  /** True if the window has a title bar above the page. Otherwise the page fills the window. */
  readonly titleBar: boolean;
  /** True if the window has a button for the application menu. */
  readonly menuButton: boolean;
  /** True if the page draws the buttons to minimize, maximize and close the window. */
  readonly windowButtons: boolean;
}

/** Size and position that a window will have when it appears. */
export interface Placement {
  readonly width: number;
  readonly height: number;
  readonly position: { readonly x: number; readonly y: number } | undefined;
  readonly minimumWidth: number;
  readonly minimumHeight: number;
}

export interface NewView {
  /** Address of the view's first, empty page. The process finds the view by it. */
  readonly id: string;
  readonly partition: string;
  readonly position: ViewPosition;
  /** True for a web page. It has the browser's default background. */
  readonly isUntrusted?: boolean;
}

/**
 * Layer and bounds of a view. Bounds are relative to the window's page, which is below the title
 * bar.
 */
export type ViewPosition =
  | { readonly layer: 'page' }
  | { readonly layer: 'over'; readonly bounds: Bounds }
  /** Position of a guest: above the page and below overlays. Only `visibleParts` can be seen. */
  | ({ readonly layer: 'in' } & GuestPosition)
  /**
   * Invisible view. It still has a size, by default that of the page, because screenshots need a
   * drawn page.
   */
  | { readonly layer: 'behind'; readonly bounds?: Bounds };

/** Content of an `alert`, `confirm` or `prompt` dialog. */
export interface PageDialog {
  /** Repeated in the "dialog" event of this dialog. */
  readonly id: number;
  readonly message: MessageOptions;
  /** Initial text of the input field. Undefined for a dialog without one. */
  readonly field: string | undefined;
  readonly takesFocus: boolean;
}

/** Functions of the outer page. */
export interface OuterOperations {
  /** Gives the page the size that the window will have when it appears. */
  prepare(placement: Placement): void;
  /** Lets the page fill the window, which has its final size by now. Resolves when that was drawn. */
  fillWindow(): Promise<void>;
  /** Moves the window to its position on the screen. */
  appear(): void;
  /** Sends the window's state once more. */
  tellWindow(): void;
  setColors(colors: WindowColors): void;
  /** Sets the language of the outer page itself, as a tag such as "zh-CN". */
  setLanguage(tag: string): void;
  openView(view: NewView): void;
  /**
   * Sets the areas of the page's controls, in device pixels. The user cannot move the window by
   * them.
   */
  setPageControls(boxes: readonly Bounds[]): void;
  showMessage(options: MessageOptions): Promise<number>;
  /** Focuses the button that had the focus last. */
  focusButton(): void;
  /** Returns the index of the chosen row, or null if the menu was closed. */
  showMenu(rows: readonly MenuRow[], position: MenuPosition): Promise<number | null>;
  /** Shows a message in a window that exists only for it. */
  showMessageAlone(options: MessageOptions, colors: WindowColors): Promise<number>;
  workAreas(): Promise<readonly Bounds[]>;
}

/** Position of a menu: below the menu button, or at a point of the page in device pixels. */
export type MenuPosition = 'button' | { readonly x: number; readonly y: number };

/** "none" if the window needs the focus itself, such as for a message. */
export type FocusReceiver = 'page' | 'dialog' | 'none';

/** Functions of the outer page for one of its views. */
export interface ViewOperations {
  place(position: ViewPosition): void;
  /** Changes the zoom of all views in the partition that show the same host. */
  setZoom(factor: number): Promise<void>;
  /**
   * Keeps the cookies of a local server apart from other servers on this computer. Cookies ignore
   * the port.
   */
  keepCookies(origin: string): void;
  /** Gives the focus to the view, or to the dialog of its page while there is one. */
  focus(isForUser: boolean): FocusReceiver;
  /**
   * Reloads the view. The command of the DevTools protocol would reload the outer page, and close
   * the window.
   */
  reload(): void;
  answerPermission(question: number, allowed: boolean): void;
  /**
   * Shows a dialog and reports the result as a "dialog" event. Returns false if the user cannot see
   * the view.
   */
  showDialog(dialog: PageDialog): boolean;
  /** Closes the dialog without a "dialog" event. */
  closeDialog(): void;
  /** Closes the dialog, and shows no other one until the view shows the next page. */
  leavePage(): void;
  /** Returns after all earlier events of the view were sent. */
  catchUp(): void;
  close(): void;
}

/** The button "maximize" also restores a maximized window. */
export type WindowButton = 'minimize' | 'maximize' | 'close';

export type OuterWindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type OuterEvent =
  | {
      readonly type: 'window';
      readonly state: OuterWindowState;
      /** Undefined before the window has appeared, and while it is minimized. */
      readonly bounds: Bounds | undefined;
      /** Size of the window's page. */
      readonly contentSize: Size;
    }
  /** The outer page itself, not one of its views, has received or lost the focus. */
  | { readonly type: 'focus'; readonly focused: boolean }
  /** The outer page has the focus, but nothing in it needs that, such as after a message. */
  | { readonly type: 'unused-focus' }
  /** One of the window's buttons has received the focus. */
  | { readonly type: 'button-focus' }
  /** The first event, sent when the outer page is ready. */
  | { readonly type: 'system-theme'; readonly dark: boolean }
  /** The user types in the outer page, or pauses. */
  | { readonly type: 'typing'; readonly typing: boolean }
  /** A key that the user pressed while no view had the focus. */
  | ({ readonly type: 'stray-key' } & InterceptedKey)
  /** A keyboard shortcut that the user pressed in the dialog of a page. */
  | { readonly type: 'key'; readonly pressed: PressedKey }
  /** The user has clicked the menu button. */
  | { readonly type: 'menu' }
  | { readonly type: 'window-button'; readonly name: WindowButton }
  /** The user has zoomed the whole window with two fingers. */
  | { readonly type: 'pinch' }
  | { readonly type: 'work-areas'; readonly areas: readonly Bounds[] }
  | { readonly type: 'view'; readonly id: string; readonly event: ViewEvent };

export type ViewEvent =
  /** The dialog was closed. Without a button, the view is no longer visible. */
  | {
      readonly type: 'dialog';
      readonly id: number;
      readonly button: number | undefined;
      readonly text: string;
    }
  /** The dialog has received the focus. */
  | { readonly type: 'dialog-focus' }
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

/** Trusts the type, because only the app's own script runs in the outer page. */
export function parseOuterEvent(text: string): OuterEvent {
  return JSON.parse(text) as OuterEvent;
}
