import type { Log } from '../../common/log.ts';
import type { Unsubscribe } from '../../common/signal.ts';
import type {
  Bounds,
  DesktopWindow,
  MessageOptions,
  PageRequests,
  Platform,
  SystemName,
  Theme,
  WindowOptions,
} from '../platform.ts';

export interface BrowserHostOptions {
  readonly executable: string;
  readonly profileDirectory: string;
  readonly headless: boolean;
  readonly extraArguments: readonly string[];
  readonly presentedSystem: SystemName;
  /** Of the window and of the application's entry in the system. */
  readonly name: string;
  /** A PNG picture of 256 pixels or more. */
  readonly iconPath: string;
  /** The files that "file:" addresses may name. */
  readonly ownPagesDirectory: string;
  readonly log: Log;
}

/** Everything of the platform that stands on the browser. */
export interface BrowserHost {
  /** Brings the browser up; again after its loss. Work areas and theme are known then. */
  start(): Promise<void>;
  /** Ends the browser and every window with it, without asking anybody. */
  stop(): Promise<void>;
  /** The browser ended by itself, and every window with it, without their "closed". */
  onLost(listener: () => void): Unsubscribe;

  createWindow(options: WindowOptions): DesktopWindow;
  /** The windows that are not closed yet. */
  windows(): readonly DesktopWindow[];
  /** The last window was closed, by a person or by the app; not on a loss or a stop. */
  onAllWindowsClosed(listener: () => void): Unsubscribe;

  workAreas(): readonly Bounds[];
  /** Usable before `start`, like `pageRequests`. */
  readonly theme: Theme;
  readonly pageRequests: PageRequests;
  readonly clipboard: Platform['clipboard'];
  /** Answers the chosen button's index. */
  showMessage(options: MessageOptions, owner?: DesktopWindow): Promise<number>;
}
