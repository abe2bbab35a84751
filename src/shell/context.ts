import type { Environment } from '../common/environment.ts';
import type { Log } from '../common/log.ts';
import type { Platform } from '../platform/index.ts';
import type { Account } from './account.ts';
import type { CrashCapture } from './crash/crash-capture.ts';
import type { Diagnostics } from './diagnostics/diagnostics.ts';
import type { HarnessLaunch } from './harness-launch.ts';
import type { MainWindow } from './main-window.ts';
import type { AgentNotifications } from './notifications/notifications.ts';
import type { DesktopStorageManager } from './page-storage.ts';
import type { QuitSteps } from './quit.ts';
import type { Recovery } from './recovery/recovery.ts';
import type { StartupFailurePage } from './startup-failure-page.ts';
import type { Updates } from './updates.ts';
import type { WebImport } from './web-import.ts';

/** What the whole process shares. It belongs to the shell alone; others get what they need of it. */
export interface AppContext {
  readonly platform: Platform;
  readonly environment: Environment;
  /** Only in an installed app. */
  readonly crashCapture: CrashCapture | undefined;
  /** Writes to harness.log. */
  readonly log: Log;
  readonly harness: HarnessLaunch;
  readonly window: MainWindow;
  readonly account: Account;
  readonly startupFailurePage: StartupFailurePage;
  readonly webImport: WebImport;
  readonly recovery: Recovery;
  readonly desktopStorageManager: DesktopStorageManager;
  readonly updates: Updates;
  readonly diagnostics: Diagnostics;
  readonly notifications: AgentNotifications;
  /** Settled once every service stands. A harness learns of them at its start, so none starts before. */
  readonly servicesStand: PromiseWithResolvers<void>;
  readonly quitSteps: QuitSteps;
  /** Never reset. */
  quitting: boolean;
}
