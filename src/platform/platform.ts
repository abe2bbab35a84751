import type { Deadline } from '../common/deadline.ts';
import type { KeyModifier, KeyPress } from '../common/keys.ts';
import type { Bilingual } from '../common/language.ts';
import { describePageUrl } from '../common/page-address.ts';
import type { RequestSender, SendPush } from '../common/page-channel.ts';
import type { SeparateClipboard } from '../common/separate-clipboard.ts';
import type { Unsubscribe } from '../common/signal.ts';

/**
 * The desktop layer: windows, files, menus and system services. Nothing here depends on the browser
 * that implements it. Objects return their last known state immediately, and commands are queued in
 * order. So a window can be used as soon as `createWindow` has returned.
 */
export interface Platform {
  /**
   * The system whose look and behavior the user gets: title bar, menus, texts, what closing a
   * window does. Differs from `realSystem` only in development.
   */
  readonly presentedSystem: SystemName;
  /** The operating system: decides about paths, shells, signals, file modes and tools. */
  readonly realSystem: SystemName;
  readonly application: Application;
  readonly theme: Theme;
  readonly dialogs: Dialogs;
  readonly clipboard: { writeText(text: string): Promise<void> };
  readonly secretStore: SecretStore;
  /**
   * Returns true if the user has unlocked the keychain after the browser's start. Until the app is
   * started again, the browser does not protect the logins of websites.
   */
  needsRestartForKeychain(): boolean;
  readonly notifications: Notifications;
  readonly pageRequests: PageRequests;
  /** Sends a request through the system's proxy, without cookies and without a cache. */
  readonly request: NetworkFetch;
  readonly updater: Updater;
  /** Runs one of the system's own programs and returns its output. Rejects if the program fails. */
  runTool(tool: SystemTool, signal?: AbortSignal): Promise<string>;

  /**
   * Returns whether the computer is connected to a network, which may still lack internet access.
   */
  isOnline(): boolean;

  /** Opens a web address in the system browser. */
  openExternal(address: string): Promise<void>;
  /** Opens a file or folder with its default application. Returns why it failed, or "". */
  openPath(path: string): Promise<string>;
  /** Shows a file or folder in the system's file manager. Returns why it failed, or "". */
  revealPath(path: string): Promise<string>;
  /** Moves a file or folder to the system's trash. Returns why it failed, or "". */
  trashPath(path: string): Promise<string>;
  /**
   * Marks a file as downloaded from the internet, so that macOS and Windows warn before running it.
   * Rejects on failure.
   */
  markOrigin(path: string): Promise<void>;
  /**
   * Makes links with this scheme start the app, with the link as the last argument. Returns why it
   * failed, or "".
   */
  registerLinkScheme(scheme: string): Promise<string>;

  /**
   * Replaces the application menu. Where the system has no place for it, each window shows a button
   * that opens it. On Windows only its keyboard shortcuts work, because the app draws its own menu.
   */
  setApplicationMenu(menus: readonly Menu[]): void;

  /**
   * Shows an icon in the notification area. Returns a function that removes it. Does nothing on
   * systems other than Windows.
   */
  showTray(options: TrayOptions): () => void;
  /**
   * Shows a number on the app's icon in the dock or taskbar, or removes it for 0. On Linux this
   * requires `registerLinkScheme`, which tells the dock about the app. Rejects if the number cannot
   * be set.
   */
  setBadgeCount(count: number): Promise<void>;

  /** Returns the work areas of all displays. Empty until the browser has started. */
  workAreas(): readonly Bounds[];
  createWindow(options: WindowOptions): DesktopWindow;
  /**
   * Opens an invisible page that runs only this script. The script is a function body in which
   * `host` is the page's `HiddenPageHost`. Its requests use the browser's network stack.
   */
  openHiddenPage(script: string): HiddenPage;
  /**
   * Returns a storage partition. It outlives the browser if its name begins with "persist:". The
   * partition of a guest has its own folder in `PARTITIONS_FOLDER` of the user data, named after
   * the rest of the name, which can be deleted after the guests are closed.
   */
  partition(name: string): Partition;
}

export const PARTITIONS_FOLDER = 'Partitions';

/** Partition of the app's own pages. */
export const APP_PARTITION = 'persist:main';

export interface Partition {
  /** Deletes the storage, cookies and cache of all sites in the partition. */
  erase(): Promise<void>;
  clearHttpCache(): Promise<void>;
  cookies(address: string): Promise<readonly { readonly name: string }[]>;
  removeCookie(address: string, name: string): Promise<void>;
}

export type SystemName = 'darwin' | 'win32' | 'linux';

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export type Size = Pick<Bounds, 'width' | 'height'>;

/** An event whose default action can be prevented. */
export interface Cancellable {
  preventDefault(): void;
}

export interface Application {
  /** False if the app runs from its sources. */
  readonly packaged: boolean;
  readonly version: string;
  /** Folder of the app's own code. */
  readonly directory: string;
  /** Folder of the files that ship with the code. */
  readonly resourcesDirectory: string;
  readonly executablePath: string;

  setName(name: string): void;
  /** Sets the app's icon, a PNG image of at least 256 pixels. */
  setIcon(path: string): void;
  setUserDataDirectory(path: string): void;
  /**
   * Sets the language of windows, dialogs and dates, such as "zh-CN". The default is the system's
   * language. Websites get pages in this language only from the browser's next start on.
   */
  setLanguage(tag: string): void;
  /**
   * Sets the origin of the page for which the app opens its windows, so that the page starts
   * sooner. Call before `start`.
   */
  setPageOrigin(origin: string): void;
  /** Takes effect when the browser starts the next time. */
  setGraphicsLevel(level: GraphicsLevel): void;
  /** Returns a standard folder. Call it each time, because the user-data folder can be changed. */
  path(name: 'appData' | 'userData' | 'logs' | 'downloads'): string;

  /**
   * Returns false if another instance is running, which then receives this command line. Also
   * returns false while an update replaces the app, which restarts afterwards.
   */
  requestSingleInstanceLock(): boolean;
  onSecondInstance(listener: (commandLine: readonly string[]) => void): Unsubscribe;

  /** Starts the browser. Call again after `onBrowserLost`. */
  start(): Promise<void>;
  /**
   * Called when the browser has exited unexpectedly. Its windows are gone and do not report
   * "closed".
   */
  onBrowserLost(listener: () => void): Unsubscribe;
  /**
   * Called when a browser process has crashed, before the page's own `onCrashed`. The browser
   * restarts a lost graphics process itself.
   */
  onProcessLost(listener: (loss: LostProcess) => void): Unsubscribe;
  /** Returns the state of hardware acceleration by feature. Rejects on a timeout. */
  graphicsStatus(): Promise<object>;

  /** Called some seconds after the computer has woken from sleep. */
  onResume(listener: () => void): Unsubscribe;

  /** Calls the `onQuitRequested` listeners, closes the windows and ends the process. */
  quit(): void;
  /** Shows a fatal error, waits until the user has closed it, and quits with exit code 1. */
  fail(title: string, text: string): Promise<void>;
  /** Ends the process without calling the `onQuitRequested` listeners. */
  exit(code: number): void;
  /** Restarts the app with the same command line as soon as this process has ended. */
  relaunch(): void;
  /** Called for every quit request: `quit`, a signal, or the last window closed. */
  onQuitRequested(listener: (event: Cancellable) => void): Unsubscribe;
  onAllWindowsClosed(listener: () => void): Unsubscribe;
}

/** How much of the graphics hardware the browser uses, from all of it to none. */
export const GRAPHICS_LEVELS = ['default', 'sandbox-disabled', 'gpu-disabled'] as const;
export type GraphicsLevel = (typeof GRAPHICS_LEVELS)[number];

/** Describes the unexpected end of a browser process. */
export interface ProcessLoss {
  /** Such as "crashed", "killed" or "oom". */
  readonly reason: string;
  /** Exit code, or the number of the signal that ended the process. */
  readonly exitCode: number;
}

export type LostProcess = ProcessLoss &
  (
    | { readonly type: 'graphics' }
    | { readonly type: 'page'; readonly address: string; readonly guest: boolean }
  );

/**
 * Finds new versions of the app on the download site, verifies them and passes them to the system's
 * installer. Does nothing on its own.
 */
export interface Updater {
  /** Folder for downloads. */
  readonly cacheDirectory: string;
  /** The ".app" bundle that contains the running code. Undefined on systems other than macOS. */
  readonly appBundle: string | undefined;
  /** Factor for the delays between checks for updates. 1 except in development. */
  readonly pace: number;

  /** Returns the release that a feed offers for this system. Rejects if there is none. */
  check(feedUrl: string, signal: AbortSignal): Promise<UpdateRelease>;
  /**
   * Downloads a release into a folder, or reuses a complete earlier download. Rejects unless the
   * file matches the release's checksum.
   */
  download(
    release: UpdateRelease,
    options: {
      readonly directory: string;
      readonly signal: AbortSignal;
      readonly onProgress: (report: DownloadReport) => void;
    },
  ): Promise<DownloadedUpdate>;
  /**
   * Returns whether an installer from the cache is still running. Always false outside of Windows.
   */
  installerRunning(): Promise<boolean>;
  /**
   * Verifies that the download is newer and has the same signer as the running app, and prepares
   * the installation. Does not change the installed app.
   */
  stage(update: DownloadedUpdate, signal: AbortSignal): Promise<StagedUpdate>;
  /** Deletes a staged update that was never installed. Never rejects. */
  removeStaged(): Promise<void>;
}

export interface UpdateRelease {
  readonly version: string;
  readonly file: {
    readonly address: string;
    /** Size in bytes. */
    readonly size: number;
    /** Checksum in base64. */
    readonly sha512: string;
  };
}

export interface DownloadReport {
  readonly percent: number;
  /** Number of bytes received so far. */
  readonly transferred: number;
  readonly bytesPerSecond: number;
}

export interface DownloadedUpdate {
  readonly release: UpdateRelease;
  readonly path: string;
}

export interface StagedUpdate {
  /**
   * Quits the app, so that the installer can replace and restart it. Rejects if the staged update
   * was modified.
   */
  quitAndInstall(): Promise<void>;
  /** Cancels the installation as far as it can still be canceled. */
  cancel(): void;
}

export interface Theme {
  /** Sets the color scheme. "system" follows the desktop. */
  setSource(source: 'system' | 'light' | 'dark'): void;
  readonly dark: boolean;
  onChanged(listener: () => void): Unsubscribe;
}

export interface WindowOptions {
  readonly width: number;
  readonly height: number;
  /** If undefined, the system places the window. */
  readonly position: { readonly x: number; readonly y: number } | undefined;
  readonly minimumWidth: number;
  readonly minimumHeight: number;
  readonly backgroundColor: string;
  readonly bridge: PageBridgeOptions;
  /**
   * Actions by key, called when the user presses the key with only the command key. The page and
   * the menus do not receive these key presses.
   */
  readonly shortcuts?: Readonly<Record<string, () => void>>;
}

/** Script that every page of the window runs before its own scripts. */
export interface PageBridgeOptions {
  /** Function body that runs in the page, with `host` as its `PageBridgeHost`. */
  readonly script: string;
  /** Arguments that the script can read from `host`. */
  readonly arguments: readonly string[];
  /** Returns data for the script. Called for every page load, which waits for it. */
  initialData(page: Page): unknown;
}

export interface Menu {
  readonly label: string;
  readonly items: readonly MenuItem[];
}

export type MenuItem = 'separator' | StandardMenuItem | CommandMenuItem;

/** A menu item that every application has. The platform provides its key and its action. */
export interface StandardMenuItem {
  readonly standard: StandardCommand;
  /** Defaults to the platform's English label. */
  readonly label?: string | undefined;
  /** Defaults to true. */
  readonly enabled?: boolean;
}

export type StandardCommand =
  | EditAction
  | 'reload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'
  | 'close'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit';

export interface CommandMenuItem {
  readonly label: string;
  readonly key?: KeyEquivalent;
  /** Called when the menu opens. The item is enabled if this is absent. */
  readonly enabled?: () => boolean;
  run(): void;
}

export interface TrayOptions {
  readonly iconPath: string;
  /** Text that appears when the pointer is on the icon. */
  readonly tooltip: string;
  readonly items: readonly ('separator' | CommandMenuItem)[];
  readonly onClick: () => void;
}

/** Keyboard shortcut of a menu item. It works unless the page handles the key itself. */
export interface KeyEquivalent {
  /** The character that the key types, or its name, such as "R", "+" or "F11". */
  readonly key: string;
  /** "primary" is Command on macOS and Control elsewhere. */
  readonly modifiers: readonly (KeyModifier | 'primary')[];
}

/** Describes a right click on a page that has no context menu of its own. */
export interface ContextMenuRequest {
  /** Address of the clicked link. */
  readonly link: string | undefined;
  /** True if the selection contains more than white space and is not in a password field. */
  readonly hasSelection: boolean;
  readonly hasImage: boolean;
  readonly editable: boolean;
  readonly can: Readonly<Record<EditAction, boolean>>;
  /** Copies the clicked image to the clipboard. */
  copyImage(): Promise<void>;
  /** Shows the menu at the pointer. */
  popUp(items: readonly MenuItem[]): void;
}

/** A window with one page. It is hidden until the first `show`. */
export interface DesktopWindow {
  readonly page: Page;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  readonly focused: boolean;
  readonly bounds: Bounds;
  /** Size of the window's page, which is smaller than the window. */
  readonly contentSize: Size;

  /** Shows the window in front of others and gives it the keyboard focus. */
  show(): void;
  showInactive(): void;
  hide(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  setFullScreen(fullScreen: boolean): void;
  setColors(colors: WindowColors): void;
  /**
   * Closes the window like a click on its close button, so that `onClose` listeners can prevent it.
   */
  close(): void;

  /** Opens another page of the app on top of the window's page. */
  openOverlay(options: OverlayOptions): Overlay;
  /** Opens an untrusted web page. Rejects if the window closes meanwhile. */
  openGuest(options: GuestOptions): Promise<Guest>;

  onClose(listener: (event: Cancellable) => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
  onFocus(listener: () => void): Unsubscribe;
  onBlur(listener: () => void): Unsubscribe;
  onContextMenu(listener: (request: ContextMenuRequest) => void): Unsubscribe;
  /**
   * Called when the window was moved or resized, or has entered or left the maximized state or full
   * screen.
   */
  onBoundsChanged(listener: () => void): Unsubscribe;
}

/** Colors of the title bar, and of the menus and messages on top of the page. */
export interface WindowColors {
  readonly dark: boolean;
  /** Color as "#rrggbb". */
  readonly background: string;
}

export interface OverlayOptions {
  readonly bridge: PageBridgeOptions;
  /** Position in window pixels, relative to the top left of the window's page. */
  readonly bounds: Bounds;
}

/**
 * A page on top of the window's page. It closes with the window and is never zoomed. The page below
 * shows through where it has no background.
 */
export interface Overlay {
  readonly page: Page;
  setBounds(bounds: Bounds): void;
  show(): void;
  hide(): void;
  close(): void;
}

export interface GuestOptions {
  readonly partition: string;
  readonly filter: RequestFilter;
}

/** Decides about every request of a guest before it is sent, in all frames and workers. */
export interface RequestFilter {
  /**
   * Function body that runs once and passes a `RequestRule` to `decideBy`. The rule must return
   * synchronously, so it runs in the browser and only knows `facts`.
   */
  readonly script: string;
  /** Plain data for the rule. */
  readonly facts: unknown;
}

/** Returns why the request is blocked, or undefined if it is allowed. */
export type RequestRule = (request: GuestRequest, facts: unknown) => string | undefined;

export interface GuestRequest {
  readonly address: string;
  /** "main-frame" or "sub-frame" for documents, otherwise "websocket", "image" and so on. */
  readonly resource: string;
}

/**
 * An untrusted web page in a window. It has no bridge, no permissions and cannot open windows. Its
 * dialogs never block the app. It is invisible until `place` gives it a position.
 */
export interface Guest {
  /** Empty before the first load. */
  readonly address: string;
  readonly title: string;
  readonly loading: boolean;
  readonly destroyed: boolean;

  /**
   * Loads a web address or "about:blank". Rejects with a `NavigationError`. If the filter has
   * blocked the address, its code is "ERR_BLOCKED_BY_CLIENT", and `onRefused` was called before.
   */
  load(address: string): Promise<void>;
  stop(): void;
  reload(): void;
  /** Goes back in the history. Returns false if there is no earlier page. */
  back(): Promise<boolean>;
  forward(): Promise<boolean>;

  /** Shows the guest at a position, or hides it if the position is undefined. */
  place(position: GuestPosition | undefined): void;
  /** Moves the keyboard focus into the guest. */
  focus(): void;
  close(): void;

  /**
   * Resolves when the user has paused in the guest and, before a key or click, also typing elsewhere
   * in the window, or when the guest closes. Rejects when the signal aborts.
   */
  untilPause(isBeforeInput: boolean, signal: AbortSignal): Promise<void>;
  /**
   * Presses a key. The user keeps the keyboard focus, and the key waits while they type.
   * `lastCheck` is called immediately before the input; if it rejects, nothing is pressed.
   */
  press(key: KeyPress, lastCheck?: () => Promise<void>, deadline?: Deadline): Promise<void>;
  /**
   * Call with a clipboard while the agent works in the page, and with undefined while the user does.
   * The page then behaves as if it had the focus, and copies and pastes with that clipboard instead
   * of the user's.
   */
  setAgentClipboard(clipboard: SeparateClipboard | undefined): void;
  /**
   * Takes a screenshot, even of an invisible guest. Rejects on a timeout, for example in a
   * minimized window.
   */
  capture(options: CaptureOptions): Promise<Uint8Array>;
  openDevTools(): Promise<DevTools>;
  /** Runs the work, and closes all dialogs that the page opens meanwhile. They would stop the page. */
  withoutDialogs<Result>(work: () => Promise<Result>): Promise<Result>;

  /** Called when the address, the title or the loading state has changed. */
  onChanged(listener: () => void): Unsubscribe;
  /** Called when a new document has replaced the previous one. */
  onNavigated(listener: () => void): Unsubscribe;
  onRefused(listener: (request: GuestRequest & { readonly reason: string }) => void): Unsubscribe;
  /** Called when the page asked for a new window, which it never gets. */
  onNewWindow(listener: (address: string) => void): Unsubscribe;
  onBlockedAction(listener: (action: BlockedPageAction) => void): Unsubscribe;
  /** Called when the page's process has ended. The next load starts a new one. */
  onCrashed(listener: () => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
}

/** Something that a guest attempted and that was blocked. */
export type BlockedPageAction =
  /** A download, a form for a new window, or a link to another program, such as "mailto:". */
  | { readonly type: 'download' | 'form' | 'program'; readonly address: string }
  /** A dialog that no user could answer. */
  | { readonly type: 'alert' | 'confirm' | 'prompt'; readonly text: string };

/** Position of a guest as measured by the window's page, in CSS pixels from its top left. */
export interface GuestPosition {
  readonly bounds: Bounds;
  /**
   * Parts of the bounds that the page does not cover. If empty, the guest is hidden but keeps its
   * size.
   */
  readonly visibleParts: readonly Bounds[];
  /** True if clicks must go to the page below, for example to close an open menu. */
  readonly ignoresClicks?: boolean;
}

export interface CaptureOptions {
  /** Part of the visible page in CSS pixels. Defaults to all of it. */
  readonly area?: Bounds;
  /** Size of the image relative to the page. */
  readonly scale?: number;
  readonly type: 'png' | 'jpeg';
  /** JPEG quality from 0 to 100. */
  readonly quality?: number;
}

/** A separate DevTools connection to the page. */
export interface DevTools {
  /**
   * Sends a command. Input commands wait while the user types elsewhere in the window, and leave the
   * keyboard focus to them.
   */
  send(method: string, parameters?: object, deadline?: Deadline): Promise<unknown>;
  onEvent(listener: (method: string, parameters: unknown) => void): Unsubscribe;
  /** Called when the connection has ended: with the page, by the browser, or after `close`. */
  onClosed(listener: () => void): Unsubscribe;
  close(): void;
}

export interface Page {
  /**
   * Address of the main frame, or "" before the first load. The app's own pages have "file:"
   * addresses.
   */
  readonly address: string;
  readonly destroyed: boolean;

  /**
   * Loads a web address or the "file:" address of one of the app's own pages. Rejects with a
   * `NavigationError`, also if a newer load or `stop` replaced it.
   */
  load(address: string): Promise<void>;
  stop(): void;
  /** Loads the current page again. */
  reload(): void;
  /**
   * Reloads the page after a crash. Rejects like `load`. A load that was interrupted by the crash
   * starts again, and its promise settles as usual.
   */
  recover(): Promise<void>;
  readonly push: SendPush;

  /** Runs an editing command where the keyboard focus is. */
  edit(action: EditAction): Promise<void>;
  /**
   * Runs a script in the page and returns its value as plain data. Rejects if the script throws or
   * the page does not respond.
   */
  evaluate(script: string): Promise<unknown>;
  /** Opens or closes the browser's developer tools for the page. */
  toggleDevTools(): Promise<void>;

  /** 0 is 100 %, and each step is a factor of 1.2. */
  readonly zoomLevel: number;
  /** 1 is 100 %. */
  readonly zoomFactor: number;
  setZoomLevel(level: number): void;
  /** Zooms by half a level, within three levels in each direction. */
  zoom(change: 'in' | 'out' | 'reset'): void;
  /** Called when the user has zoomed with a menu item or the mouse wheel. */
  onZoomChanged(listener: () => void): Unsubscribe;
  onLoadFinished(listener: () => void): Unsubscribe;
  /** Called when a reload, or a navigation by the page itself, has failed. The current page stays. */
  onLoadFailed(listener: (error: NavigationError) => void): Unsubscribe;
  /**
   * Called when the page's process has ended. An unfinished load then waits for `recover`, `stop`
   * or another load.
   */
  onCrashed(listener: (loss: ProcessLoss) => void): Unsubscribe;
  /**
   * Called for every error in the page's console: logged errors, uncaught exceptions and failed
   * requests.
   */
  onConsoleError(listener: (error: ConsoleError) => void): Unsubscribe;

  /** Called when the page navigates its main frame, before a request is sent. */
  onNavigation(listener: (event: Cancellable & { readonly address: string }) => void): Unsubscribe;
  /**
   * Called when the page asked for a new window, or a frame did after a click. No window opens; the
   * listener decides what to do with the address.
   */
  onNewWindow(listener: (address: string) => void): Unsubscribe;
  /** Called when the page starts a download. The file is discarded unless a listener saves it. */
  onDownload(listener: (download: Download) => void): Unsubscribe;
  /** Sets which permissions the page gets. Without a policy it gets none. */
  setPermissionPolicy(policy: (question: PermissionRequest) => boolean): void;
}

export type EditAction = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

export interface ConsoleError {
  readonly text: string;
  /** Address of the script or file that caused the error. Defaults to the page's own address. */
  readonly source: string;
}

/** A download that has started in the page. */
export interface Download {
  readonly suggestedName: string;
  /**
   * Saves the file and replaces an existing one. Resolves when it is complete, and rejects if the
   * download or the writing fails.
   */
  save(path: string): Promise<void>;
  cancel(): void;
}

export interface PermissionRequest {
  readonly permission: 'clipboard-write' | 'notifications' | 'media' | 'other';
  readonly address: string | undefined;
  readonly mainFrame: boolean;
  /** Only defined for 'media'. */
  readonly mediaTypes: readonly ('audio' | 'video')[] | undefined;
}

/** Error for a page that could not be loaded. */
export class NavigationError extends Error {
  override readonly name = 'NavigationError';
  /** Error code. "ERR_ABORTED" means that a newer load or `stop` replaced this one. */
  readonly code: string;

  constructor(code: string, address: string) {
    super(`${code} loading ${describePageUrl(address)}`);
    this.code = code;
  }
}

export interface PageRequests {
  /** Sets the handler of a channel and replaces an earlier one. */
  handle(channel: string, handler: PageRequestHandler): void;
}

/**
 * Handles a request of a page. If it throws or rejects, the page only receives the message. The
 * result can have any size, but must not be modified afterwards, because large results are sent in
 * parts.
 */
export type PageRequestHandler = (
  sender: PageSender,
  values: readonly unknown[],
) => unknown | Promise<unknown>;

/**
 * Identifies the sender of a request. The browser provides this, not the page. The address has the
 * form of `Page.address`.
 */
export interface PageSender extends RequestSender {
  readonly page: Page;
  readonly mainFrame: boolean;
}

/**
 * An invisible page. Messages are plain data, may contain a `Uint8Array`, and arrive in order. The
 * page does not belong to a window and outlives all of them.
 */
export interface HiddenPage {
  /** Sends a message. Can be called immediately after `openHiddenPage`. */
  tell(message: unknown): void;
  onMessage(listener: (message: unknown) => void): Unsubscribe;
  /**
   * Called when the page has failed to open or has crashed, or the browser has exited. Not called
   * after `close`.
   */
  onEnded(listener: () => void): Unsubscribe;
  close(): void;
}

/** The API of the script in a hidden page. */
export interface HiddenPageHost {
  tell(message: unknown): void;
  /** Sets the listener and replaces an earlier one. */
  onMessage(listener: (message: unknown) => void): void;
}

export interface Dialogs {
  /** Shows an error dialog of the system. Works before any window exists. */
  showError(title: string, text: string): Promise<void>;
  /** Shows a message and returns the index of the clicked button. */
  showMessage(options: MessageOptions, owner?: DesktopWindow): Promise<number>;
  /**
   * Lets the user choose files or folders. Returns their paths, or an empty list if the dialog was
   * canceled.
   */
  pick(options: PickOptions, owner: DesktopWindow): Promise<readonly string[]>;
  /**
   * Lets the user choose where to save a file. Returns undefined if the dialog was canceled. The
   * user has confirmed that an existing file may be replaced.
   */
  pickSavePath(options: SaveOptions, owner?: DesktopWindow): Promise<string | undefined>;
}

export interface PickOptions {
  readonly kind: 'file' | 'files' | 'folder' | 'folders';
  readonly title: string;
  readonly filter?: FileFilter;
}

/** Shows a dialog over the main window. Returns no paths if the user cancels or no window is open. */
export type PickFiles = (
  options: Omit<PickOptions, 'title'> & { readonly title: Bilingual },
) => Promise<readonly string[]>;

/** Limits a file dialog to files with an ending, such as "zip". */
export interface FileFilter {
  readonly name: string;
  readonly ending: string;
}

export interface SaveOptions {
  readonly title: string;
  /** Full path that the dialog suggests. */
  readonly suggestion: string;
  readonly filter?: FileFilter;
}

export interface MessageOptions {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultIndex: number;
  /** Result if the user closes the dialog. */
  readonly cancelIndex: number;
}

/** One of the system's own programs, with its arguments. */
export interface SystemTool {
  /**
   * Full path of the program, because the search path could contain another one of the same name.
   */
  readonly program: string;
  readonly arguments: readonly string[];
  readonly environment?: Readonly<Record<string, string>>;
}

/** Notifications outside of the app's windows. */
export interface Notifications {
  /** False if the system has no notifications. */
  readonly supported: boolean;
  /**
   * Resolves when the notification is visible. Rejects with the system's reason if it cannot be
   * shown.
   */
  show(text: NotificationText): Promise<ShownNotification>;
}

/** Shows a notification. Returns false if the system has no notifications. */
export type NotificationPresenter = (
  text: NotificationText,
  onClick: () => void,
  onSettled?: (outcome: NotificationOutcome) => void,
) => boolean;

export type NotificationOutcome =
  { readonly shown: true } | { readonly shown: false; readonly error: string };

export interface NotificationText {
  readonly title: string;
  readonly body: string;
}

export interface ShownNotification {
  readonly ended: Promise<'clicked' | 'closed'>;
}

/**
 * Encrypts texts with a key from the system keychain. Synchronous. Available after the application
 * has started.
 */
export interface SecretStore {
  isEncryptionAvailable(): boolean;
  /**
   * Asks the user to unlock the keychain, even if they have declined before. Call only when the
   * user has just requested something that needs it. Returns whether encryption is available.
   */
  unlock(): boolean;
  encryptString(text: string): Uint8Array;
  /** Throws if the bytes were not encrypted by this user on this computer. */
  decryptString(bytes: Uint8Array): string;
}

/**
 * Works like the web's `fetch`. Read the response's body to the end, cancel it or abort the signal,
 * because it occupies a connection until then. There is no limit for time or size.
 */
export type NetworkFetch = (url: string, options?: FetchOptions) => Promise<Response>;

export interface FetchOptions {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** The request has a "content-length" header unless the body is an `AsyncIterable`. */
  readonly body?: string | Uint8Array | AsyncIterable<Uint8Array>;
  /** If the signal fires, the request or the reading of the body rejects with its reason. */
  readonly signal?: AbortSignal;
  /**
   * 'manual' returns the redirect response itself. 'follow' refuses to send a secret or a body to
   * another origin.
   */
  readonly redirect?: 'follow' | 'error' | 'manual';
  /** Called repeatedly with the number of bytes of the body that were sent. */
  readonly onSent?: (bytes: number) => void;
}

/** The API of a page's bridge script. */
export interface PageBridgeHost {
  /** Address of the page. The app's own pages have "file:" addresses. */
  readonly address: string;
  readonly arguments: readonly string[];
  readonly initialData: unknown;
  /**
   * Sends a request to the app. Values and result are plain data, in which undefined and null
   * differ and a `Uint8Array` is allowed. Values can have up to 8 MiB, results any size.
   */
  request(channel: string, values: readonly unknown[]): Promise<unknown>;
  /**
   * Returns the path of a file that the user has dropped or chosen, or "" if it is not on a disk.
   */
  pathOf(file: object): Promise<string>;
  subscribe(channel: string, listener: (...values: readonly unknown[]) => void): Unsubscribe;
}
