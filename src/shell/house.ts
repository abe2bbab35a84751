import type { PageRequestRegistry } from '../common/page-channel.ts';
import { webImportProgress } from './channels.ts';
import { showProblem } from './errors.ts';
import type { Ground } from './ground.ts';
import { createHarness, type Harness } from './harness/harness.ts';
import { createRecovery, type Recovery } from './recovery/recovery.ts';
import { createStartupFailure, type StartupFailure } from './startup-failure/startup-failure.ts';
import { type Account, createAccount } from './subsystems/account.ts';
import { createWebImport, type WebImport } from './web-import/web-import.ts';
import { describeLeftOut } from './web-import/web-import-page.ts';
import { createMainWindow, type MainWindow } from './window/main-window.ts';
import { createPageRequestRegistry } from './window/page-senders.ts';

/** What every subsystem stands in. */
export interface House extends Ground {
  readonly harness: Harness;
  readonly window: MainWindow;
  /** Where subsystems answer what pages ask. */
  readonly requests: PageRequestRegistry;
  readonly account: Account;
}

/** The house, and what the shell keeps to itself. */
export interface App {
  readonly house: House;
  readonly failure: StartupFailure;
  readonly webImport: WebImport;
  readonly recovery: Recovery;
}

/** Each gets what stands below it, so that a wrong order does not compile. Nothing starts here. */
export function createApp(ground: Ground): App {
  const failure = createStartupFailure(ground);
  const webImport = createWebImport(ground);
  const harness = createHarness(ground, { webImport, failure });
  const recovery = createRecovery(ground, harness, failure);
  const window = createMainWindow(ground, harness, recovery);
  const requests = createPageRequestRegistry(ground, { harness, window });
  const account = createAccount(ground, harness, window, requests, { webImport, failure });

  webImport.onProgress((line) => window.push(webImportProgress, line));
  webImport.onLeftOut((paths) => {
    const { message, detail } = describeLeftOut(paths, ground.locale());
    void showProblem(ground, message, { detail, owner: window.current });
  });
  window.onOpened((opened) =>
    opened.onClosed(() => {
      // On macOS the app stays, and the next start of it shows the failure again.
      if (ground.platform.presentedSystem !== 'darwin') failure.dismiss();
      webImport.resolveWebImportAction('skip');
    }),
  );
  // A person who quits over the question has answered it. An app that starts itself again asks once more.
  ground.platform.application.onQuitRequested(() => webImport.resolveWebImportAction('skip'));
  const house = { ...ground, harness, window, requests, account };
  return { house, failure, webImport, recovery };
}
