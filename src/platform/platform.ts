import { describePageUrl } from '../common/page-address.ts';
import type { RequestSender, SendPush } from '../common/page-channel.ts';
import type { Unsubscribe } from '../common/signal.ts';

/**
 * The desktop as the app sees it. Nothing here names the browser that stands under it.
 *
 * Objects answer at once from what they last heard; what they are told to do is carried out in
 * order. So a window can be used from the line after its creation.
 */
export interface Platform {
  /** What a person sees: title bar, menus, texts, what closing does. A setting of unpackaged runs. */
  readonly presentedSystem: SystemName;
  /** What the machine is: paths, shells, signals, file modes, tools. */
  readonly realSystem: SystemName;
  readonly application: Application;
  readonly theme: Theme;
  readonly dialogs: Dialogs;
  readonly clipboard: { writeText(text: string): Promise<void> };
  readonly secretStore: SecretStore;
  readonly pageRequests: PageRequests;
  /** Requests that follow the system's proxy, without cookies and without a cache. */
  readonly request: NetworkRequest;

  /** Opens a web address in the system browser. */
  openExternal(address: string): Promise<void>;
  /** Opens a file or folder with its default application; answers an error text, empty on success. */
  openPath(path: string): Promise<string>;

  /** The displays' work areas. Known once the browser has started. */
  workAreas(): readonly Bounds[];
  createWindow(options: WindowOptions): DesktopWindow;
}

export type SystemName = 'darwin' | 'win32' | 'linux';

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** An event that its listeners can hold back. */
export interface Cancellable {
  preventDefault(): void;
}

export interface Application {
  /** False when the app runs from its sources. */
  readonly packaged: boolean;
  readonly version: string;
  /** The directory of the application's own files. */
  readonly directory: string;
  /** What ships beside the code. */
  readonly resourcesDirectory: string;
  readonly executablePath: string;

  setName(name: string): void;
  /** A PNG picture of 256 pixels or more. */
  setIcon(path: string): void;
  setUserDataDirectory(path: string): void;
  /** What the browser speaks, such as "zh-CN"; by itself it would follow the system. Before `start`. */
  setLanguage(language: string): void;
  /** Looked up at each call, so that everything lands below the directory set above. */
  path(name: 'appData' | 'userData' | 'logs'): string;

  /** False when another instance runs; that one is told of this start's command line. */
  requestSingleInstanceLock(): boolean;
  onSecondInstance(listener: (commandLine: readonly string[]) => void): Unsubscribe;

  /** Starts the browser; again after its loss. */
  start(): Promise<void>;
  /** The browser is gone, and every window with it, without their "closed". */
  onBrowserLost(listener: () => void): Unsubscribe;

  /** The computer has slept. Told some seconds after it woke. */
  onResume(listener: () => void): Unsubscribe;

  /** Asks every listener of `onQuitRequested`, closes the windows, and ends the process. */
  quit(): void;
  /** The app cannot go on: shows why, waits until that is read, and quits with code 1. */
  fail(title: string, text: string): Promise<void>;
  /** Ends the process without asking anybody. */
  exit(code: number): void;
  /** Has the app start again, with the same command line, as soon as this process has ended. */
  relaunch(): void;
  /** On every quit request: `quit`, a signal, the last window closed. */
  onQuitRequested(listener: (event: Cancellable) => void): Unsubscribe;
  onAllWindowsClosed(listener: () => void): Unsubscribe;
}

export interface Theme {
  /** Set once from the person's preference; "system" follows the desktop. */
  setSource(source: 'system' | 'light' | 'dark'): void;
  readonly dark: boolean;
  onChanged(listener: () => void): Unsubscribe;
}

export interface WindowOptions {
  readonly width: number;
  readonly height: number;
  /** Absent: the system places the window. */
  readonly position: { readonly x: number; readonly y: number } | undefined;
  readonly minimumWidth: number;
  readonly minimumHeight: number;
  readonly backgroundColor: string;
  readonly bridge: PageBridgeOptions;
}

/** What every page of the window runs before its own scripts. */
export interface PageBridgeOptions {
  /** Runs in the page's world as a function's body, in which `host` is its `PageBridgeHost`. */
  readonly script: string;
  /** Readable in the script: the page's command line. */
  readonly arguments: readonly string[];
  /** Asked at every page load, while the page waits. Plain data, for the script alone. */
  initialData(page: Page): unknown;
}

/** Created hidden; the first `show` brings it up. */
export interface DesktopWindow {
  readonly page: Page;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  readonly focused: boolean;
  readonly bounds: Bounds;

  /** Brings it up, in front and with the keyboard. */
  show(): void;
  showInactive(): void;
  hide(): void;
  restore(): void;
  maximize(): void;
  /** As if the person had closed it: the listeners of `onClose` are asked. */
  close(): void;

  onClose(listener: (event: Cancellable) => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
  onFocus(listener: () => void): Unsubscribe;
  /** Moved, resized, maximised or restored from that. */
  onBoundsChanged(listener: () => void): Unsubscribe;
}

export interface Page {
  /** The address in the main frame, empty before the first load; our own pages as "file:" addresses. */
  readonly address: string;
  readonly destroyed: boolean;

  /**
   * Loads a web address or one of the app's own pages by its "file:" address. Rejects with a
   * `NavigationError`, also when a newer load or `stop` took its place.
   */
  load(address: string): Promise<void>;
  stop(): void;
  readonly push: SendPush;

  /** 0 is 100 %, each step a factor of 1.2. */
  readonly zoomLevel: number;
  setZoomLevel(level: number): void;
  onZoomChanged(listener: () => void): Unsubscribe;
  onLoadFinished(listener: () => void): Unsubscribe;

  clearHttpCache(): Promise<void>;
  /** All that pages of any address have left in the browser: stores, cookies and the cache. */
  eraseStoredData(): Promise<void>;
  cookies(address: string): Promise<readonly { readonly name: string }[]>;
  removeCookie(address: string, name: string): Promise<void>;

  /** A move that the page itself starts in its main frame, before anything of it is sent. */
  onNavigation(listener: (event: Cancellable & { readonly address: string }) => void): Unsubscribe;
  /** The page asked for a new window. It never gets one; the listener decides what happens instead. */
  onNewWindow(listener: (address: string) => void): Unsubscribe;
  /** Without a policy every permission is refused. */
  setPermissionPolicy(policy: (question: PermissionQuestion) => boolean): void;
}

export interface PermissionQuestion {
  readonly permission: 'clipboard-write' | 'notifications' | 'media' | 'other';
  readonly address: string | undefined;
  readonly mainFrame: boolean;
  /** With 'media' alone. */
  readonly mediaTypes: readonly ('audio' | 'video')[] | undefined;
}

/** A page that could not be loaded. */
export class NavigationError extends Error {
  override readonly name = 'NavigationError';
  /** "ERR_ABORTED" when a newer load or a stop took its place. */
  readonly code: string;

  constructor(code: string, address: string) {
    super(`${code} loading ${describePageUrl(address)}`);
    this.code = code;
  }
}

export interface PageRequests {
  /** One handler for each channel: a later one takes the place of the earlier. */
  handle(channel: string, handler: PageRequestHandler): void;
}

/** A rejection, or a throw, reaches the page as its message and nothing else. */
export type PageRequestHandler = (
  sender: PageSender,
  values: readonly unknown[],
) => unknown | Promise<unknown>;

/** Told by the browser, never by the page. The address has the form of `Page.address`. */
export interface PageSender extends RequestSender {
  readonly page: Page;
  readonly mainFrame: boolean;
}

export interface Dialogs {
  /** Works before there is any window. */
  showError(title: string, text: string): Promise<void>;
  /** Answers the chosen button's index. */
  showMessage(options: MessageOptions, owner?: DesktopWindow): Promise<number>;
  /** Answers the chosen folder, or nothing. */
  pickFolder(title: string, owner: DesktopWindow): Promise<string | undefined>;
}

export interface MessageOptions {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultIndex: number;
  /** The answer when the dialog is closed. */
  readonly cancelIndex: number;
}

/** The system's keyring. Synchronous, and usable once the application has started. */
export interface SecretStore {
  isEncryptionAvailable(): boolean;
  /**
   * The same for a person who has just asked for what needs it: a locked keyring asks them again to
   * unlock it, however often they closed that question.
   */
  unlock(): boolean;
  encryptString(text: string): Uint8Array;
  /** Throws for bytes that this user on this computer did not make. */
  decryptString(bytes: Uint8Array): string;
}

export type NetworkRequest = (
  url: string,
  init: {
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
    readonly body?: string;
    readonly signal?: AbortSignal;
  },
) => Promise<NetworkResponse>;

export interface NetworkResponse {
  readonly status: number;
  /** The whole body; the request's signal ends this read too. */
  text(): Promise<string>;
}

/** What the bridge script of a page is given by the layer, in the page's own world. */
export interface PageBridgeHost {
  /** The page's address, our own pages as "file:" addresses. */
  readonly address: string;
  readonly arguments: readonly string[];
  readonly initialData: unknown;
  /** Plain data both ways; a missing value stays different from null. */
  request(channel: string, values: readonly unknown[]): Promise<unknown>;
  subscribe(channel: string, listener: (...values: readonly unknown[]) => void): Unsubscribe;
}
