import { describeError } from '../../common/errors.ts';
import { describePageUrl } from '../../common/page-address.ts';
import { type DesktopWindow, NavigationError, type ProcessLoss } from '../../platform/index.ts';
import type { AppContext } from '../context.ts';
import { failUnexpectedly, showUnexpectedError } from '../errors.ts';
import { harnessLocale } from '../preferences.ts';
import { createRendererReloadBudget } from './reload-budget.ts';
import { pageEndsAgain } from './texts.ts';

/** Keeps the main window usable whatever happens to its page. */
export interface Recovery {
  /** Loads the window's page again after its process has ended, as long as that helps. */
  installMainWindowRendererRecovery(window: DesktopWindow): void;
  /** The same for a harness page that did not load. */
  recoverFromFailedLoad(error: unknown): void;
  /** For a person who asks for the page: what went wrong before does not count any more. */
  resetReloadBudget(): void;
}

const STOPPED_RESPONDING = 'Harness web view stopped responding. Reload it to continue.';

export function createRecovery(app: AppContext): Recovery {
  const { application } = app.platform;
  const rendererReloadBudget = createRendererReloadBudget();
  const note = (source: string, details: string) =>
    app.log(`[desktop] main window ${source}: ${details}`);

  function recover(window: DesktopWindow, loss: ProcessLoss): void {
    void noteLoss(window.page.address, loss);
    reloadMainWindowAfterRendererLoss(window);
  }

  async function noteLoss(address: string, { reason, exitCode }: ProcessLoss): Promise<void> {
    const status = await application.graphicsStatus().then(JSON.stringify, () => undefined);
    const details = [
      `reason=${reason} exitCode=${exitCode}`,
      describePageUrl(address),
      status && `gpu=${status}`,
    ];
    note('render-process-gone', details.filter(Boolean).join(' '));
  }

  function reloadMainWindowAfterRendererLoss({ page }: DesktopWindow): void {
    if (page.destroyed || app.quitting) return;
    if (mayReload()) page.recover().catch(recoverFromFailedLoad);
    else if (!isFailureView(page.address)) surface(STOPPED_RESPONDING);
    // The page that would explain it ends in the same way.
    else failUnexpectedly(app, pageEndsAgain[harnessLocale(app)]);
  }

  function recoverFromFailedLoad(error: unknown): void {
    const code = error instanceof NavigationError ? error.code : undefined;
    if (code === 'ERR_ABORTED' || app.quitting) return;
    note('did-fail-load', describeError(error));
    // One that kept the person waiting for a minute would do so again.
    if (code !== 'ERR_TIMED_OUT' && mayReload()) void app.window.openHarness('automatic');
    else surface(describeError(error));
  }

  function mayReload(): boolean {
    const granted = rendererReloadBudget.take(performance.now());
    if (!granted) {
      note('render-process-gone', 'reload throttled; surfacing harness failure instead');
    }
    return granted;
  }

  function surface(message: string): void {
    const { logs } = app.harness.snapshot();
    app.startupFailurePage
      .show({ kind: 'renderer-crash', message, logs })
      .catch((error) => showUnexpectedError(app, error));
  }

  return Object.freeze<Recovery>({
    installMainWindowRendererRecovery(window) {
      window.page.onCrashed((loss) => recover(window, loss));
    },
    recoverFromFailedLoad,
    resetReloadBudget: rendererReloadBudget.reset,
  });
}

function isFailureView(address: string): boolean {
  return URL.parse(address)?.searchParams.get('view') === 'failure';
}
