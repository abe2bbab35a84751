import type {
  GatewayBroker,
  SessionGuard,
  SessionManager,
  SignInGate,
  SignInWall,
  SignOut,
} from '../account/index.ts';
import type { Environment } from '../common/environment.ts';
import type { Log } from '../common/log.ts';
import type { HarnessRuntime } from '../harness/index.ts';
import type { DesktopWindow, Platform } from '../platform/index.ts';
import type { DesktopStorageManager } from './page-storage.ts';
import type { StartupFailurePage } from './startup-failure-page.ts';
import type { WindowStateManager } from './window-state.ts';

/** What the whole process shares. It belongs to the shell alone; others get what they need of it. */
export interface AppContext {
  readonly platform: Platform;
  readonly environment: Environment;
  /** Writes to harness.log; lines from before the runtime exists are kept for it. */
  readonly log: Log;
  readonly deferredLogLines: string[];
  readonly signInWall: SignInWall;
  readonly sessionManager: SessionManager;
  readonly signInGate: SignInGate;
  readonly signOut: SignOut;
  readonly startupFailurePage: StartupFailurePage;
  readonly desktopStorageManager: DesktopStorageManager;
  readonly windowState: WindowStateManager;

  /** Absent until its connections are known, late in the start. */
  runtime: HarnessRuntime | undefined;
  sessionGuard: SessionGuard | undefined;
  /** Absent when it could not start; a harness then has no models. */
  gatewayBroker: GatewayBroker | undefined;

  /** The one main window; absent while none is open. */
  mainWindow: DesktopWindow | undefined;
  /** From its end to its next start, which draws whatever is current then. */
  browserLost: boolean;
  /** Raised by every draw into the main window: an overtaken draw finds it changed and gives up. */
  mainWindowNavigationVersion: number;

  /** The one launch that runs, whoever asked for it; later callers join it. */
  harnessLaunchOperation: Promise<void> | undefined;
  /** The background launch of somebody who is not signed in yet. */
  harnessPrewarmOperation: Promise<void> | undefined;
  harnessPrewarmAbandoned: boolean;
  /** Never reset. */
  quitting: boolean;
}
