import { describeError } from '../../common/errors.ts';
import { describePageUrl } from '../../common/page-address.ts';
import { type DesktopWindow, NavigationError, type ProcessLoss } from '../../platform/index.ts';
import type { AppContext } from '../context.ts';
import { failUnexpectedly, showUnexpectedError } from '../errors.ts';
import { harnessLocale } from '../preferences.ts';
import { stopEverything } from '../quit.ts';
import type { StartupFailureCause } from '../startup-failure.ts';
import { createGpuFallback, type GpuFallback } from './gpu-fallback.ts';
import { createPageErrors, presentable } from './page-errors.ts';
import { createRendererReloadBudget } from './reload-budget.ts';
import { pageEndsAgain } from './texts.ts';

/** Keeps the main window usable whatever happens to its page, or to the graphics under it. */
export interface Recovery {
  readonly gpuFallback: GpuFallback;
  /** Loads the window's page again after its process has ended, as long as that helps. */
  installMainWindowRendererRecovery(window: DesktopWindow): void;
  /** The same for a harness page that did not load. */
  recoverFromFailedLoad(error: unknown): void;
  /** For a person who asks for the page: what went wrong before does not count any more. */
  resetReloadBudget(): void;
  /** The harness page is loaded anew, and its errors with it. */
  forgetPageErrors(): void;
  /** The harness page has told that its interface did not start. */
  showBootFailure(text: string): void;
}

const STOPPED_RESPONDING = 'Harness web view stopped responding. Reload it to continue.';
const BOOT_FAILED = 'The interface failed to start.';
const HARNESS_SOURCE = 'http://127.0.0.1:';
/** An access violation and a breakpoint: on Windows, what broken graphics do to a page. */
const GPU_FALLBACK_EXIT_CODES = [0xc0000005, 0x80000003];

export function createRecovery(app: AppContext): Recovery {
  const { application, realSystem } = app.platform;
  const rendererReloadBudget = createRendererReloadBudget();
  const pageErrors = createPageErrors();
  const gpuFallback = createGpuFallback({
    application,
    quitting: () => app.quitting,
    relaunch: () => void relaunch(app),
    log: app.log,
  });
  const note = (source: string, details: string) =>
    app.log(`[desktop] main window ${source}: ${details}`);

  function recover(window: DesktopWindow, loss: ProcessLoss): void {
    const details = `reason=${loss.reason} exitCode=${loss.exitCode}`;
    void noteLoss(window.page.address, details);
    const byGraphics =
      realSystem === 'win32' &&
      loss.reason === 'crashed' &&
      GPU_FALLBACK_EXIT_CODES.includes(loss.exitCode >>> 0);
    const unusable = rendererReloadBudget.used(performance.now()) > 0;
    const signal = `renderer native crash: ${details}`;
    if (byGraphics && gpuFallback.respondToGpuFallbackSignal(signal, unusable)) return;
    reloadMainWindowAfterRendererLoss(window);
  }

  async function noteLoss(address: string, details: string): Promise<void> {
    const status = await application.graphicsStatus().then(JSON.stringify, () => undefined);
    const parts = [details, describePageUrl(address), status && `gpu=${status}`];
    note('render-process-gone', parts.filter(Boolean).join(' '));
  }

  function reloadMainWindowAfterRendererLoss({ page }: DesktopWindow): void {
    if (page.destroyed || app.quitting) return;
    if (mayReload()) page.recover().catch(recoverFromFailedLoad);
    else if (!isFailureView(page.address)) showCrash(STOPPED_RESPONDING);
    // The page that would explain it ends in the same way.
    else failUnexpectedly(app, pageEndsAgain[harnessLocale(app)]);
  }

  function recoverFromFailedLoad(error: unknown): void {
    const code = error instanceof NavigationError ? error.code : undefined;
    if (code === 'ERR_ABORTED' || app.quitting) return;
    note('did-fail-load', describeError(error));
    // One that kept the person waiting for a minute would do so again.
    if (code !== 'ERR_TIMED_OUT' && mayReload()) void app.window.openHarness('automatic');
    else showCrash(describeError(error));
  }

  function mayReload(): boolean {
    const granted = rendererReloadBudget.take(performance.now());
    if (!granted) {
      note('render-process-gone', 'reload throttled; surfacing harness failure instead');
    }
    return granted;
  }

  function showCrash(message: string): void {
    show({ kind: 'renderer-crash', message, logs: app.harness.snapshot().logs });
  }

  function show(cause: StartupFailureCause): void {
    app.startupFailurePage.show(cause).catch((error) => showUnexpectedError(app, error));
  }

  return Object.freeze<Recovery>({
    gpuFallback,
    installMainWindowRendererRecovery(window) {
      window.page.onCrashed((loss) => recover(window, loss));
      window.page.onConsoleError(({ text, source }) => {
        if (source.startsWith(HARNESS_SOURCE)) pageErrors.appendRendererPluginFailureLog(text);
      });
    },
    recoverFromFailedLoad,
    resetReloadBudget: rendererReloadBudget.reset,
    forgetPageErrors: pageErrors.clear,
    showBootFailure(text) {
      pageErrors.appendRendererPluginFailureLog(text);
      app.log('\n[desktop] frontend boot failure');
      for (const line of pageErrors.evidence()) app.log(`[renderer] ${line}`);
      const message = presentable(text) || BOOT_FAILED;
      show({ kind: 'frontend-boot', message, logs: pageErrors.lines });
    },
  });
}

/** The harness would live on, beside the next start's, in the same home. */
async function relaunch(app: AppContext): Promise<void> {
  const { application } = app.platform;
  let wanted = true;
  application.onQuitRequested(() => {
    wanted = false;
  });
  app.quitting = true;
  await stopEverything(app);
  app.crashCapture?.markCleanExit();
  if (wanted) application.relaunch();
  application.exit(0);
}

function isFailureView(address: string): boolean {
  return URL.parse(address)?.searchParams.get('view') === 'failure';
}
