import { isOneOf, isText, nonEmptyText } from '../common/records.ts';
import type { App } from './app-services.ts';
import type { Diagnostics } from './diagnostics/diagnostics.ts';
import { showDeskLog } from './menus/commands.ts';
import {
  desktopRequests,
  startupFailureRequests,
  titlebarRequests,
  WEB_IMPORT_ANSWERS,
  webImportRequests,
} from './page-api.ts';
import { type FailureActions, runFailureAction } from './startup-failure/startup-failure.ts';
import { pickDirectoryTitle } from './texts.ts';
import { createFilePicker } from './window/file-picker.ts';
import { parseStorageAction } from './window/page-storage.ts';
import { applyWindowChromeTheme } from './window/window-chrome.ts';

/** Registers the handlers of the page requests that the shell itself answers. */
export function registerShellRequests(app: App, diagnostics: Diagnostics): void {
  const { services, failure, webImport, recovery } = app;
  const { platform, harness, window, requests, locale, wall } = services;
  const pickFiles = createFilePicker(services);

  requests.handle(desktopRequests.changeStorage, ([value]) => {
    const action = parseStorageAction(value);
    if (action) services.desktopStorageManager.applyAction(action);
  });
  requests.handle(desktopRequests.readLocale, () => ({
    languages: [locale() === 'zh' ? 'zh-CN' : 'en-US'],
    preference: null,
  }));
  requests.handle(desktopRequests.restartHarness, async () => {
    if (!harness.url) throw new Error('Harness is not ready to restart.');
    await harness.restart();
    return { ok: harness.url !== undefined };
  });
  requests.handle(desktopRequests.openPath, async ([value]) => {
    const path = nonEmptyText(value);
    if (path === undefined) throw new Error('A directory path is required.');
    const failure = await platform.openPath(path);
    if (failure) throw new Error(failure);
    return { ok: true };
  });
  requests.handle(desktopRequests.pickDirectory, async () => {
    const [folder] = await pickFiles({ kind: 'folder', title: pickDirectoryTitle });
    return folder ?? null;
  });
  requests.handle(desktopRequests.automationMigration, () => harness.automationMigration);
  requests.handle(desktopRequests.showLog, () => showDeskLog(services));
  requests.handle(titlebarRequests.setTheme, ([dark, background]) => {
    if (typeof dark !== 'boolean') {
      const { productName } = services.environment.identity;
      throw new Error(`The ${productName} titlebar theme must be a boolean.`);
    }
    const color = isText(background) && /^#[\da-f]{6}$/.test(background) ? background : undefined;
    if (window.current) applyWindowChromeTheme(window.current, window.windowsMenu, dark, color);
    return { ok: true };
  });
  requests.handle(desktopRequests.reportBootFailure, ([text]) => {
    recovery.showBootFailure(isText(text) ? text : '');
    return { ok: true };
  });

  requests.handle(webImportRequests.action, ([answer]) => {
    const known = isOneOf(WEB_IMPORT_ANSWERS, answer);
    if (known) webImport.resolveWebImportAction(answer);
    return { ok: known };
  });

  requests.handle(startupFailureRequests.model, () => failure.model);
  const failureActions: FailureActions = {
    async retry({ kind }) {
      if (kind === 'renderer-crash' && harness.url) {
        recovery.resetReloadBudget();
        await window.showHarnessPage('automatic');
      } else if (wall.admitted) {
        const launched = harness.launch();
        failure.hide();
        await launched;
      } else {
        await harness.relaunchBehindTheWall();
      }
      return harness.url !== undefined;
    },
    exportDiagnostics: diagnostics.exportFromFailurePage,
    quit: platform.application.quit,
  };
  requests.handle(startupFailureRequests.action, ([action]) =>
    runFailureAction(failure, wall, action, failureActions),
  );
}
