import type { PageRequestRegistry } from '../common/page-channel.ts';
import { isOneOf, isText, nonEmptyText } from '../common/records.ts';
import {
  desktopRequests,
  startupFailureRequests,
  WEB_IMPORT_ANSWERS,
  webImportRequests,
} from './channels.ts';
import type { AppContext } from './context.ts';
import { showDeskLog } from './menus/commands.ts';
import { parseStorageAction } from './page-storage.ts';
import { harnessLocale } from './preferences.ts';
import { pickDirectoryTitle } from './texts.ts';

/** Answers what pages ask of the shell itself. */
export function registerShellRequests(app: AppContext, requests: PageRequestRegistry): void {
  const { platform } = app;

  requests.handle(desktopRequests.changeStorage, ([value]) => {
    const action = parseStorageAction(value);
    if (action) app.desktopStorageManager.applyAction(action);
  });
  requests.handle(desktopRequests.readLocale, () => ({
    languages: [harnessLocale(app) === 'zh' ? 'zh-CN' : 'en-US'],
    preference: null,
  }));
  requests.handle(desktopRequests.restartHarness, async () => {
    if (!app.harness.url) throw new Error('Harness is not ready to restart.');
    await app.harness.restart();
    return { ok: app.harness.url !== undefined };
  });
  requests.handle(desktopRequests.openPath, async ([value]) => {
    const path = nonEmptyText(value);
    if (path === undefined) throw new Error('A directory path is required.');
    const failure = await platform.openPath(path);
    if (failure) throw new Error(failure);
    return { ok: true };
  });
  requests.handle(desktopRequests.pickDirectory, async () => {
    const owner = app.window.current;
    if (!owner) return null;
    const title = pickDirectoryTitle[harnessLocale(app)];
    const [folder] = await platform.dialogs.pick({ kind: 'folder', title }, owner);
    return folder ?? null;
  });
  requests.handle(desktopRequests.automationMigration, () => app.harness.automationMigration);
  requests.handle(desktopRequests.showLog, () => showDeskLog(app));
  requests.handle(desktopRequests.reportBootFailure, ([text]) => {
    app.recovery.showBootFailure(isText(text) ? text : '');
    return { ok: true };
  });

  requests.handle(webImportRequests.action, ([answer]) => {
    const known = isOneOf(WEB_IMPORT_ANSWERS, answer);
    if (known) app.webImport.resolveWebImportAction(answer);
    return { ok: known };
  });

  requests.handle(startupFailureRequests.model, () => app.startupFailurePage.model);
  requests.handle(startupFailureRequests.action, ([action]) => app.startupFailurePage.act(action));
}
