import type { KeyModifier, KeyPress } from '../common/keys.ts';
import type { Bilingual } from '../common/language.ts';
import { describePageUrl } from '../common/page-address.ts';
import type { RequestSender, SendPush } from '../common/page-channel.ts';
import type { SeparateClipboard } from '../common/separate-clipboard.ts';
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
  readonly notifications: Notifications;
  readonly pageRequests: PageRequests;
  /** Requests that follow the system's proxy, without cookies and without a cache. */
  readonly request: NetworkRequest;
  /** The same for contents of any size, and for answers that come piece by piece. */
  readonly fetch: NetworkFetch;
  readonly updater: Updater;
  /** Runs one of the system's own programs to its end; rejects when it fails. */
  runTool(tool: SystemTool, signal?: AbortSignal): Promise<string>;

  /** Whether the computer is in any network. The internet may be out of reach all the same. */
  isOnline(): boolean;

  /** Opens a web address in the system browser. */
  openExternal(address: string): Promise<void>;
  /** Opens a file or folder with its default application; answers an error text, empty on success. */
  openPath(path: string): Promise<string>;
  /** Shows a file or folder in its folder, in the system's file manager; answers as `openPath`. */
  revealPath(path: string): Promise<string>;
  /** Moves a file or folder to the system's trash; answers as `openPath`. */
  trashPath(path: string): Promise<string>;
  /**
   * From now on a link of the scheme starts the app, and is the last word of that start's command
   * line; answers as `openPath`.
   */
  registerLinkScheme(scheme: string): Promise<string>;

  /**
   * Of the whole application, in the place of the earlier one. Where the system has no place for it, a
   * button in each window opens it; on Windows only its keys count, since the app has a menu of its own.
   */
  setApplicationMenu(menus: readonly Menu[]): void;

  /** An icon beside the clock, until the answer is called. Systems without a place for it show none. */
  showTray(options: TrayOptions): () => void;
  /**
   * A number on the app's icon in the dock or taskbar; 0 takes it away. On Linux only with `registerLinkScheme`,
   * by which the desktop knows the app. Rejects when it cannot be told.
   */
  setBadgeCount(count: number): Promise<void>;

  /** The displays' work areas. Known once the browser has started. */
  workAreas(): readonly Bounds[];
  createWindow(options: WindowOptions): DesktopWindow;
  /**
   * An empty page that nobody sees, with this script alone in it, which runs as a function's body where
   * `host` is its `HiddenPageHost`. What it asks the network for goes the browser's ways.
   */
  openHiddenPage(script: string): HiddenPage;
  /**
   * What pages keep in the browser, apart for each partition. One whose name begins with "persist:"
   * outlives the browser. A guest's lies in a folder of its own, which can be deleted once its guests
   * are closed: by the rest of its name, in `PARTITIONS_FOLDER` of the user data.
   */
  partition(name: string): Partition;
}

export const PARTITIONS_FOLDER = 'Partitions';

/** Of the app's own pages. */
export const APP_PARTITION = 'persist:main';

export interface Partition {
  /** All that pages of any address have left there: stores, cookies and the cache. */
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
  /** From the browser's next start on. */
  setGraphicsLevel(level: GraphicsLevel): void;
  /** Looked up at each call, so that everything lands below the directory set above. */
  path(name: 'appData' | 'userData' | 'logs' | 'downloads'): string;

  /**
   * False when another instance runs; that one is told of this start's command line. False as well while
   * an update replaces the app, which then starts again by itself.
   */
  requestSingleInstanceLock(): boolean;
  onSecondInstance(listener: (commandLine: readonly string[]) => void): Unsubscribe;

  /** Starts the browser; again after its loss. */
  start(): Promise<void>;
  /** The browser is gone, and every window with it, without their "closed". */
  onBrowserLost(listener: () => void): Unsubscribe;
  /** Told before a page's own `onCrashed`. The browser brings a lost graphics process back by itself. */
  onProcessLost(listener: (loss: LostProcess) => void): Unsubscribe;
  /** By feature, what the browser leaves to the graphics hardware. Rejects when it does not say so in time. */
  graphicsStatus(): Promise<object>;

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

/** How much the browser trusts the computer's graphics, from all of it to none. */
export const GRAPHICS_LEVELS = ['default', 'sandbox-disabled', 'gpu-disabled'] as const;
export type GraphicsLevel = (typeof GRAPHICS_LEVELS)[number];

/** How a process of the browser has ended that should not have. */
export interface ProcessLoss {
  /** "crashed", "killed", "oom" and so on. */
  readonly reason: string;
  /** The signal's number where a signal ended it. */
  readonly exitCode: number;
}

export type LostProcess = ProcessLoss &
  (
    | { readonly type: 'graphics' }
    | { readonly type: 'page'; readonly address: string; readonly guest: boolean }
  );

/**
 * New versions of the app itself: fetched from a directory of the download site, checked, and handed
 * to the system's installer. It does nothing by itself.
 */
export interface Updater {
  /** Where downloads belong. */
  readonly cacheDirectory: string;
  /** The ".app" that holds the running code; none outside macOS. */
  readonly appBundle: string | undefined;
  /** How long the app waits between checks, against an installed build. */
  readonly pace: number;

  /** What the directory offers this system. */
  check(feedUrl: string, signal: AbortSignal): Promise<UpdateRelease>;
  /**
   * Into a directory; what an earlier run has left there is used again. Rejects unless it is, byte for
   * byte, what the release names.
   */
  download(
    release: UpdateRelease,
    options: {
      readonly directory: string;
      readonly signal: AbortSignal;
      readonly onProgress: (report: DownloadReport) => void;
    },
  ): Promise<DownloadedUpdate>;
  /** Whether an installer from the cache still runs. Only Windows has any. */
  installerRunning(): Promise<boolean>;
  /**
   * Checks the download once more: that it was signed by whoever signed the running app, and holds a
   * newer one. Leaves the app as it is.
   */
  stage(update: DownloadedUpdate, signal: AbortSignal): Promise<StagedUpdate>;
  /** Deletes what an earlier run has staged and nobody will install. Never fails. */
  removeStaged(): Promise<void>;
}

export interface UpdateRelease {
  readonly version: string;
  readonly file: {
    readonly address: string;
    /** Bytes. */
    readonly size: number;
    /** In base64. */
    readonly sha512: string;
  };
}

export interface DownloadReport {
  readonly percent: number;
  /** Bytes. */
  readonly transferred: number;
  readonly bytesPerSecond: number;
}

export interface DownloadedUpdate {
  readonly release: UpdateRelease;
  readonly path: string;
}

export interface StagedUpdate {
  /**
   * Has the installer wait for the app's end, and quits. The new version is then started. Rejects when the
   * update is no longer what was staged.
   */
  quitAndInstall(): Promise<void>;
  /** For an app that stays after all: takes back at once what can still be taken back. */
  giveUp(): void;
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
  /**
   * By their key: what the command key does with it and with no other. The page never hears of them,
   * and neither does a menu.
   */
  readonly shortcuts?: Readonly<Record<string, () => void>>;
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

export interface Menu {
  readonly label: string;
  readonly items: readonly MenuItem[];
}

export type MenuItem = 'separator' | StandardMenuItem | CommandMenuItem;

/** What every application has. Its key, and what it does to the window in front, are the platform's. */
export interface StandardMenuItem {
  readonly standard: StandardCommand;
  /** Absent: the platform's own, which is English. */
  readonly label?: string | undefined;
  /** Absent: it can be chosen. */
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
  /** Asked whenever the menu opens. Absent: it can always be chosen. */
  readonly enabled?: () => boolean;
  run(): void;
}

export interface TrayOptions {
  readonly iconPath: string;
  /** What the icon says of itself. */
  readonly tooltip: string;
  readonly items: readonly ('separator' | CommandMenuItem)[];
  readonly onClick: () => void;
}

/** A key that does the same as an item, wherever the page in front has no use for it. */
export interface KeyEquivalent {
  /** What it types, or its name, such as "R", "+" or "F11". */
  readonly key: string;
  /** "primary" is the command key: Control, and on macOS Command. */
  readonly modifiers: readonly (KeyModifier | 'primary')[];
}

/** What a person has clicked on with the right button, where the page has no menu of its own. */
export interface ContextMenuRequest {
  /** The address of the link under the pointer. */
  readonly link: string | undefined;
  /** Something is selected that is more than blanks, and no secret. */
  readonly hasSelection: boolean;
  readonly hasImage: boolean;
  readonly editable: boolean;
  readonly can: Readonly<Record<EditAction, boolean>>;
  /** Puts the picture that is there on the clipboard. */
  copyImage(): Promise<void>;
  /** Shows the menu at the pointer. */
  popUp(items: readonly MenuItem[]): void;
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
  /** Of its page, which is a little smaller. */
  readonly contentSize: Size;

  /** Brings it up, in front and with the keyboard. */
  show(): void;
  showInactive(): void;
  hide(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  setFullScreen(fullScreen: boolean): void;
  setColors(look: WindowColors): void;
  /** As if the person had closed it: the listeners of `onClose` are asked. */
  close(): void;

  /** A further page of the app's own, over the window's page. */
  openOverlay(options: OverlayOptions): Overlay;
  /** A web page that is none of the app's. Rejects when the window closes before it is there. */
  openGuest(options: GuestOptions): Promise<Guest>;

  onClose(listener: (event: Cancellable) => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
  onFocus(listener: () => void): Unsubscribe;
  onBlur(listener: () => void): Unsubscribe;
  onContextMenu(listener: (request: ContextMenuRequest) => void): Unsubscribe;
  /** Moved, resized, maximised, in full screen, or back from that. */
  onBoundsChanged(listener: () => void): Unsubscribe;
}

/** What lies around the window's page: its title bar and buttons, and the menus and messages above it. */
export interface WindowColors {
  readonly dark: boolean;
  /** As "#rrggbb". */
  readonly background: string;
}

export interface OverlayOptions {
  readonly bridge: PageBridgeOptions;
  /** From the top left of the window's page, in pixels of the window. */
  readonly bounds: Bounds;
}

/** Closes with its window, and is never zoomed. Where its page has no ground of its own, the page below is seen. */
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

/** Asked before anything leaves a guest: a load, a fetch, a WebSocket, in any frame or worker. */
export interface RequestFilter {
  /**
   * Runs once, as a function's body in which `decideBy` takes the `RequestRule`. The rule has to
   * answer at once, and so runs beside the browser and knows nothing but the facts it is given.
   */
  readonly script: string;
  /** Plain data. */
  readonly facts: unknown;
}

/** Answers why the request is refused, or nothing for one that may go. */
export type RequestRule = (request: GuestRequest, facts: unknown) => string | undefined;

export interface GuestRequest {
  readonly address: string;
  /** "main-frame" and "sub-frame" for documents, "websocket", "image" and so on for the rest. */
  readonly resource: string;
}

/**
 * A web page in a window, as a stranger: it gets no bridge, no permission and no window of its own.
 * What it asks the person never keeps the program waiting. It is parked unseen behind the window's
 * page until it is given a place.
 */
export interface Guest {
  /** Empty before the first load. */
  readonly address: string;
  readonly title: string;
  readonly loading: boolean;
  readonly destroyed: boolean;

  /**
   * Loads a web address, or "about:blank". Rejects with a `NavigationError`; its code is
   * "ERR_BLOCKED_BY_CLIENT" when the filter refused, which `onRefused` has told by then.
   */
  load(address: string): Promise<void>;
  stop(): void;
  reload(): void;
  /** False when there is nothing to go back to. */
  back(): Promise<boolean>;
  forward(): Promise<boolean>;

  /** Without a place it is parked. */
  place(place: GuestPosition | undefined): void;
  /** Gives it the keyboard. */
  focus(): void;
  close(): void;

  /**
   * As if typed, in the place of what is selected. The person keeps the keyboard, and is waited for while
   * they type, so `lastLook` is called right before it goes: when that rejects, nothing is typed.
   */
  insertText(text: string, lastLook?: () => Promise<void>): Promise<void>;
  press(key: KeyPress, lastLook?: () => Promise<void>): Promise<void>;
  /**
   * Call with a clipboard while the program works with the page, and without one when the user does. The
   * page then believes that it has the keyboard, and copies and pastes with that clipboard, not the user's.
   */
  setDriven(clipboard: SeparateClipboard | undefined): void;
  /** Also of a parked guest. Rejects when there is no picture in time, as in a minimised window. */
  capture(options: CaptureOptions): Promise<Uint8Array>;
  openDevTools(): Promise<DevTools>;

  /** Address, title or whether it loads. */
  onChanged(listener: () => void): Unsubscribe;
  /** Another document has taken the place of the last. */
  onNavigated(listener: () => void): Unsubscribe;
  onRefused(listener: (request: GuestRequest & { readonly reason: string }) => void): Unsubscribe;
  /** It asked for a new window, and never gets one. */
  onNewWindow(listener: (address: string) => void): Unsubscribe;
  onBlockedAction(listener: (wish: BlockedPageAction) => void): Unsubscribe;
  /** Its process has ended; a new load gets another one. */
  onCrashed(listener: () => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
}

/** What a page in a guest wanted, and did not get. */
export type BlockedPageAction =
  /** To load a file, to send a form to a new window, or to open what needs another program, such as "mailto:". */
  | { readonly type: 'download' | 'form' | 'program'; readonly address: string }
  /** To tell or ask something while no person could answer. */
  | { readonly type: 'alert' | 'confirm' | 'prompt'; readonly text: string };

/** As the window's page measures it: from its top left, in its own pixels, however it is zoomed. */
export interface GuestPosition {
  readonly bounds: Bounds;
  /** The parts of the bounds that the page does not cover. Without any, only the size counts. */
  readonly seen: readonly Bounds[];
  /** What is clicked there is the page below, as while that waits for a click beside its menu. */
  readonly untouched?: boolean;
}

export interface CaptureOptions {
  /** Of the visible page, in its own pixels; all of it when absent. */
  readonly area?: Bounds;
  /** Of the picture against the page. */
  readonly scale?: number;
  readonly type: 'png' | 'jpeg';
  /** From 0 to 100, of a JPEG. */
  readonly quality?: number;
}

/** A line of its own to the page's developer tools. */
export interface DevTools {
  /**
   * Input takes its turn in the window, and leaves the person the keyboard. Nothing is sent any more when
   * the signal fires before that.
   */
  send(method: string, parameters?: object, signal?: AbortSignal): Promise<unknown>;
  onEvent(listener: (method: string, parameters: unknown) => void): Unsubscribe;
  /** With the page, by the browser, or by `close`. */
  onClosed(listener: () => void): Unsubscribe;
  close(): void;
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
  /** The same once more, whatever it shows. */
  reload(): void;
  /**
   * After a crash: loads what was there, and settles as `load`. A load that was on its way begins
   * anew, and still answers whoever started it.
   */
  recover(): Promise<void>;
  readonly push: SendPush;

  /** Where the keyboard is in the page, as if by the keys for it. */
  edit(action: EditAction): Promise<void>;
  /**
   * The value of a script in the page's own world, as plain data. Rejects when the script throws, and
   * when the page does not answer.
   */
  evaluate(script: string): Promise<unknown>;
  /** Opens the browser's tools for developers on the page, or closes them. */
  toggleDevTools(): Promise<void>;

  /** 0 is 100 %, each step a factor of 1.2. */
  readonly zoomLevel: number;
  /** 1 is 100 %. */
  readonly zoomFactor: number;
  setZoomLevel(level: number): void;
  /** For a person who asks for it: by half a step, and three either way at most. */
  zoom(change: 'in' | 'out' | 'reset'): void;
  /** By the person: from a menu, or with the mouse wheel. */
  onZoomChanged(listener: () => void): Unsubscribe;
  onLoadFinished(listener: () => void): Unsubscribe;
  /** Its process has ended. A load that was on its way waits for `recover`, `stop` or another load. */
  onCrashed(listener: (loss: ProcessLoss) => void): Unsubscribe;
  /** What its developer tools show as an error: logged, thrown and caught by nobody, or not loaded. */
  onConsoleError(listener: (error: ConsoleError) => void): Unsubscribe;

  /** A move that the page itself starts in its main frame, before anything of it is sent. */
  onNavigation(listener: (event: Cancellable & { readonly address: string }) => void): Unsubscribe;
  /**
   * The page asked for a new window, or a frame in it, after a click there. It never gets one; the
   * listener decides what happens instead.
   */
  onNewWindow(listener: (address: string) => void): Unsubscribe;
  /** Nothing is kept of one that no listener saves. */
  onDownload(listener: (download: Download) => void): Unsubscribe;
  /** Without a policy every permission is refused. */
  setPermissionPolicy(policy: (question: PermissionRequest) => boolean): void;
}

export type EditAction = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

export interface ConsoleError {
  readonly text: string;
  /** The address of the script or file that it is about; the page's own when the browser names none. */
  readonly source: string;
}

/** A file that the page has begun to load, as by a click on a link to one. */
export interface Download {
  readonly suggestedName: string;
  /** Settles when the whole file is there; replaces what was. Rejects when it cannot be had or kept. */
  save(path: string): Promise<void>;
  cancel(): void;
}

export interface PermissionRequest {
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

/**
 * A rejection, or a throw, reaches the page as its message and nothing else. An answer may be of any size;
 * a large one is written bit by bit, and must not change any more.
 */
export type PageRequestHandler = (
  sender: PageSender,
  values: readonly unknown[],
) => unknown | Promise<unknown>;

/** Told by the browser, never by the page. The address has the form of `Page.address`. */
export interface PageSender extends RequestSender {
  readonly page: Page;
  readonly mainFrame: boolean;
}

/**
 * Each side hears the other's messages in their order: plain data, with bytes as `Uint8Array`. It outlives
 * every window, and none of them knows of it.
 */
export interface HiddenPage {
  /** From the line after its opening on. */
  tell(message: unknown): void;
  onMessage(listener: (message: unknown) => void): Unsubscribe;
  /** By itself: it did not open, has crashed, or the browser is gone. */
  onEnded(listener: () => void): Unsubscribe;
  close(): void;
}

/** The page's end of it. */
export interface HiddenPageHost {
  tell(message: unknown): void;
  /** One listener: a later one takes the place of the earlier. */
  onMessage(listener: (message: unknown) => void): void;
}

export interface Dialogs {
  /** Works before there is any window. */
  showError(title: string, text: string): Promise<void>;
  /** Answers the chosen button's index. */
  showMessage(options: MessageOptions, owner?: DesktopWindow): Promise<number>;
  /** Answers the chosen paths, none when the person chose nothing. */
  pick(options: PickOptions, owner: DesktopWindow): Promise<readonly string[]>;
  /** Answers where to save, or nothing. The person has agreed to replace what is there. */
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

/** Offers only files with this ending, such as "zip". */
export interface FileFilter {
  readonly name: string;
  readonly ending: string;
}

export interface SaveOptions {
  readonly title: string;
  /** The whole path that stands there first. */
  readonly suggestion: string;
  readonly filter?: FileFilter;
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

/** One of the system's own programs, and what it is to do. */
export interface SystemTool {
  /** Its whole path: another program of that name may come first in the search path. */
  readonly program: string;
  readonly arguments: readonly string[];
  readonly environment?: Readonly<Record<string, string>>;
}

/** What the system shows of the app outside of its windows. */
export interface Notifications {
  /** Whether there are any. */
  readonly supported: boolean;
  /** Settles when it is shown; rejects with the system's reason when it is not. */
  show(text: NotificationText): Promise<ShownNotification>;
}

/** Shows a notification. False: this system has none. */
export type ShowNotification = (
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
    readonly body?: string | Uint8Array;
    readonly signal?: AbortSignal;
    /** Of the answer. A longer one breaks off; without a number, at 32 MiB. */
    readonly maxBytes?: number | undefined;
  },
) => Promise<NetworkResponse>;

export interface NetworkResponse {
  readonly status: number;
  /** The whole body; the request's signal ends this read too. */
  text(): Promise<string>;
}

/**
 * As the web's own `fetch`. Whoever gets a response reads its body to the end, cancels it, or aborts
 * the signal; until then it holds a connection. Nothing here has a time limit or a bound on length.
 */
export type NetworkFetch = (url: string, options?: FetchOptions) => Promise<Response>;

export interface FetchOptions {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** Bytes keep their length to themselves only when they come piece by piece. */
  readonly body?: string | Uint8Array | AsyncIterable<Uint8Array>;
  /** Its reason is what the request, or the reading of the body, fails with. */
  readonly signal?: AbortSignal;
  /** 'manual' answers the redirect itself. A secret, or a body, is never taken to another origin. */
  readonly redirect?: 'follow' | 'error' | 'manual';
  /** Told again and again how many bytes of the body are on their way. */
  readonly onSent?: (bytes: number) => void;
}

/** What the bridge script of a page is given by the layer, in the page's own world. */
export interface PageBridgeHost {
  /** The page's address, our own pages as "file:" addresses. */
  readonly address: string;
  readonly arguments: readonly string[];
  readonly initialData: unknown;
  /**
   * Plain data both ways; a missing value stays different from null, and bytes may be among them, as a
   * `Uint8Array`: up to 8 MiB to the app, any number from there.
   */
  request(channel: string, values: readonly unknown[]): Promise<unknown>;
  /** Of a file that the person has dropped or chosen; empty when it is on no disk. */
  pathOf(file: object): Promise<string>;
  subscribe(channel: string, listener: (...values: readonly unknown[]) => void): Unsubscribe;
}
