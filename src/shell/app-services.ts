import type { PageRequestRegistry } from '../common/page-channel.ts';
import type { CoreServices } from './core-services.ts';
import { showProblem } from './errors.ts';
import { createHarness, type Harness } from './harness/harness.ts';
import { webImportProgress } from './page-api.ts';
import { createRecovery, type Recovery } from './recovery/recovery.ts';
import { createStartupFailure, type StartupFailure } from './startup-failure/startup-failure.ts';
import { type Account, createAccount } from './subsystems/account.ts';
import { createWebImport, type WebImport } from './web-import/web-import.ts';
import { describeSkippedPaths } from './web-import/web-import-page.ts';
import { createMainWindow, type MainWindow } from './window/main-window.ts';
import { createPageRequestRegistry } from './window/page-senders.ts';

/** Services that every subsystem can use. */
export interface AppServices extends CoreServices {
  readonly harness: Harness;
  readonly window: MainWindow;
  /** Registry in which subsystems register their handlers for page requests. */
  readonly requests: PageRequestRegistry;
  readonly account: Account;
}

/** The services that every subsystem can use, and the parts that only the shell uses. */
export interface App {
  readonly services: AppServices;
  readonly failure: StartupFailure;
  readonly webImport: WebImport;
  readonly recovery: Recovery;
}

/**
 * Creates the shell's services bottom-up, so that a wrong order does not compile. Starts nothing.
 */
export function createApp(core: CoreServices): App {
  const failure = createStartupFailure(core);
  const webImport = createWebImport(core);
  const harness = createHarness(core, { webImport, failure });
  const recovery = createRecovery(core, harness, failure);
  const window = createMainWindow(core, harness, recovery);
  const requests = createPageRequestRegistry(core, { harness, window });
  const account = createAccount(core, harness, window, requests, { webImport, failure });

  webImport.onProgress((line) => window.push(webImportProgress, line));
  webImport.onSkipped((paths) => {
    const { message, detail } = describeSkippedPaths(paths, core.locale());
    void showProblem(core, message, { detail, owner: window.current });
  });
  window.onOpened((opened) =>
    opened.onClosed(() => {
      // On macOS the app keeps running without a window, and the next window shows the failure
      // again.
      if (core.platform.presentedSystem !== 'darwin') failure.dismiss();
      webImport.resolveWebImportAction('skip');
    }),
  );
  // Quitting while the import question is open means "skip". A restart by the app itself asks
  // again.
  core.platform.application.onQuitRequested(() => webImport.resolveWebImportAction('skip'));
  const services = { ...core, harness, window, requests, account };
  return { services, failure, webImport, recovery };
}
