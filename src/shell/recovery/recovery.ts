import { describeError } from '../../common/errors.ts';
import { describePageUrl } from '../../common/page-address.ts';
import { type DesktopWindow, NavigationError, type ProcessLoss } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import { exitWithUnexpectedError } from '../errors.ts';
import type { Harness } from '../harness/harness.ts';
import { restartApp } from '../process/quit.ts';
import type { StartupFailure } from '../startup-failure/startup-failure.ts';
import { createGpuFallback, type GpuFallback } from './gpu-fallback.ts';
import { createPageErrors, redactForDisplay } from './page-errors.ts';
import { createRendererReloadBudget } from './reload-budget.ts';
import { pageCrashedAgain } from './texts.ts';

/** Keeps the main window usable after crashes of its page or of the graphics. */
export interface Recovery {
  readonly gpuFallback: GpuFallback;
  /**
   * Reloads the window's page after a crash, as often as the reload budget allows. Calls
   * `openAgain` if that load fails.
   */
  installMainWindowRendererRecovery(window: DesktopWindow, openAgain: () => void): void;
  /**
   * Returns true if the harness page should be opened again after a failed load. Otherwise, shows
   * the failure page.
   */
  mayOpenAgain(error: unknown): boolean;
  /** Call when the harness page has loaded. Closes the failure page. */
  harnessPageLoaded(): void;
  /** Call when the user asks for the page, so that earlier crashes no longer count. */
  resetReloadBudget(): void;
  /** Call when the harness page is loaded again. */
  forgetPageErrors(): void;
  /** Call when the harness page reports that its interface did not start. */
  showBootFailure(text: string): void;
}

const STOPPED_RESPONDING = 'Harness web view stopped responding. Reload it to continue.';
const BOOT_FAILED = 'The interface failed to start.';
const HARNESS_SOURCE = 'http://127.0.0.1:';
/**
 * Exit codes of pages that crash because of broken graphics on Windows: access violation and
 * breakpoint.
 */
const GPU_FALLBACK_EXIT_CODES = [0xc0000005, 0x80000003];

export function createRecovery(
  core: CoreServices,
  harness: Harness,
  failure: StartupFailure,
): Recovery {
  const { application, realSystem } = core.platform;
  const rendererReloadBudget = createRendererReloadBudget();
  const pageErrors = createPageErrors();
  const gpuFallback = createGpuFallback({
    application,
    quitting: core.quitting,
    relaunch: () => void restartApp(core),
    log: core.log,
  });
  const note = (source: string, details: string) =>
    core.log(`[desktop] main window ${source}: ${details}`);

  function recover(window: DesktopWindow, loss: ProcessLoss, openAgain: () => void): void {
    const details = `reason=${loss.reason} exitCode=${loss.exitCode}`;
    void noteLoss(window.page.address, details);
    const byGraphics =
      realSystem === 'win32' &&
      loss.reason === 'crashed' &&
      GPU_FALLBACK_EXIT_CODES.includes(loss.exitCode >>> 0);
    const unusable = rendererReloadBudget.used(performance.now()) > 0;
    const signal = `renderer native crash: ${details}`;
    if (byGraphics && gpuFallback.respondToGpuFallbackSignal(signal, unusable)) return;
    reloadMainWindowAfterRendererLoss(window, openAgain);
  }

  async function noteLoss(address: string, details: string): Promise<void> {
    const status = await application.graphicsStatus().then(JSON.stringify, () => undefined);
    const parts = [details, describePageUrl(address), status && `gpu=${status}`];
    note('render-process-gone', parts.filter(Boolean).join(' '));
  }

  function reloadMainWindowAfterRendererLoss({ page }: DesktopWindow, openAgain: () => void): void {
    if (page.destroyed || core.quitting()) return;
    if (mayReload()) {
      page.recover().catch((error) => {
        note('render-process-gone', `reload threw: ${describeError(error)}`);
        if (mayOpenAgain(error)) openAgain();
      });
    } else if (!isFailureView(page.address)) showCrash(STOPPED_RESPONDING);
    // The failure page itself has crashed.
    else exitWithUnexpectedError(core, pageCrashedAgain[core.locale()]);
  }

  function mayOpenAgain(error: unknown): boolean {
    const code = error instanceof NavigationError ? error.code : undefined;
    if (code === 'ERR_ABORTED' || core.quitting()) return false;
    note('did-fail-load', describeError(error));
    // After a timeout, another attempt would probably take as long.
    if (code !== 'ERR_TIMED_OUT' && mayReload()) return true;
    showCrash(describeError(error));
    return false;
  }

  function mayReload(): boolean {
    const granted = rendererReloadBudget.take(performance.now());
    if (!granted) {
      note('render-process-gone', 'reload throttled; surfacing harness failure instead');
    }
    return granted;
  }

  function showCrash(message: string): void {
    failure.show({ kind: 'renderer-crash', message, logs: harness.snapshot().logs });
  }

  return Object.freeze<Recovery>({
    gpuFallback,
    installMainWindowRendererRecovery(window, openAgain) {
      window.page.onLoadFailed((error) => note('did-fail-load', describeError(error)));
      window.page.onCrashed((loss) => recover(window, loss, openAgain));
      window.page.onConsoleError(({ text, source }) => {
        if (source.startsWith(HARNESS_SOURCE)) pageErrors.appendRendererPluginFailureLog(text);
      });
    },
    mayOpenAgain,
    harnessPageLoaded: failure.dismiss,
    resetReloadBudget: rendererReloadBudget.reset,
    forgetPageErrors: pageErrors.clear,
    showBootFailure(text) {
      pageErrors.appendRendererPluginFailureLog(text);
      core.log('\n[desktop] frontend boot failure');
      for (const line of pageErrors.evidence()) core.log(`[renderer] ${line}`);
      const message = redactForDisplay(text) || BOOT_FAILED;
      failure.show({ kind: 'frontend-boot', message, logs: pageErrors.lines });
    },
  });
}

function isFailureView(address: string): boolean {
  return URL.parse(address)?.searchParams.get('view') === 'failure';
}
