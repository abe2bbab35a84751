import type { PageRequestRegistry } from '../common/page-channel.ts';
import { webImportProgress } from './channels.ts';
import type { CoreServices } from './core-services.ts';
import { showProblem } from './errors.ts';
import { createHarness, type Harness } from './harness/harness.ts';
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
  /** Where subsystems answer what pages ask. */
  readonly requests: PageRequestRegistry;
  readonly account: Account;
}

/** The services of all subsystems, and the parts that only the shell uses. */
export interface App {
  readonly services: AppServices;
  readonly failure: StartupFailure;
  readonly webImport: WebImport;
  readonly recovery: Recovery;
}

/** Each gets what stands below it, so that a wrong order does not compile. Nothing starts here. */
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
      // On macOS the app stays, and the next start of it shows the failure again.
      if (core.platform.presentedSystem !== 'darwin') failure.dismiss();
      webImport.resolveWebImportAction('skip');
    }),
  );
  // A person who quits over the question has answered it. An app that starts itself again asks once more.
  core.platform.application.onQuitRequested(() => webImport.resolveWebImportAction('skip'));
  const services = { ...core, harness, window, requests, account };
  return { services, failure, webImport, recovery };
}
