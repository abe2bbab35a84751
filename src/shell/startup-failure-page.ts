import {
  type SignInWall,
  STARTUP_FAILURE_ACTIONS,
  STARTUP_FAILURE_PAGE,
} from '../account/index.ts';
import { describeError } from '../common/errors.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import { isOneOf } from '../common/records.ts';
import type { ActionOutcome } from './channels.ts';
import {
  buildStartupFailureViewModel,
  type StartupFailureCause,
  type StartupFailureViewModel,
} from './startup-failure.ts';

export interface StartupFailurePageHost {
  readonly wall: SignInWall;
  readonly productName: string;
  locale(): Language;
  quitting(): boolean;
  render(model: StartupFailureViewModel): Promise<void>;
  /** Waits until the new launch is ready or has failed. */
  restartHarness(options: { readonly admitted: boolean }): Promise<void>;
  reloadWindow(): Promise<void>;
  exportDiagnostics(cause: StartupFailureCause): Promise<ActionOutcome>;
  runtimeReady(): boolean;
  /** Gives the window to whatever belongs there now. */
  showCurrent(): void;
  quit(): void;
  readonly log: Log;
}

export interface StartupFailurePage {
  readonly visible: boolean;
  readonly model: StartupFailureViewModel | undefined;
  /** False only while the app quits. */
  show(cause: StartupFailureCause): Promise<boolean>;
  /** Draws the page that is up once more, into a window that lost it. */
  redraw(): Promise<void>;
  act(action: unknown): Promise<ActionOutcome>;
  dismiss(): void;
}

interface CurrentPage {
  readonly cause: StartupFailureCause;
  readonly model: StartupFailureViewModel;
  readonly drawnSignedOut: boolean;
}

/** The one page that may be shown, and acted on, while nobody is signed in. */
export function createStartupFailurePage(host: StartupFailurePageHost): StartupFailurePage {
  let current: CurrentPage | undefined;
  let retrying = false;

  async function show(cause: StartupFailureCause): Promise<boolean> {
    if (host.quitting()) return false;
    if (!host.wall.allows('show the startup failure page', STARTUP_FAILURE_PAGE)) return false;
    const model = buildStartupFailureViewModel({
      cause,
      locale: host.locale(),
      productName: host.productName,
      retried: retrying,
    });
    current = { cause, model, drawnSignedOut: !host.wall.admitted };
    host.log(`[desktop] startup failure page shown (${cause.kind})`);
    await host.render(model);
    return true;
  }

  async function act(action: unknown): Promise<ActionOutcome> {
    if (!current || !isOneOf(STARTUP_FAILURE_ACTIONS, action)) return { ok: false };
    const pass = { ...STARTUP_FAILURE_PAGE, action };
    if (!host.wall.allows('act on the startup failure page', pass)) return { ok: false };
    if (action === 'quit') {
      current = undefined;
      host.quit();
      return { ok: true };
    }
    if (action === 'export-diagnostics') return host.exportDiagnostics(current.cause);
    if (retrying) return { ok: false };
    await retry(current);
    return { ok: true };
  }

  async function retry(page: CurrentPage): Promise<void> {
    retrying = true;
    try {
      if (page.cause.kind === 'renderer-crash' && host.runtimeReady()) await host.reloadWindow();
      else await host.restartHarness({ admitted: host.wall.admitted });
    } catch (error) {
      const message = describeError(error);
      host.log(`[desktop] startup failure page: retry failed to run: ${message}`);
      // Shown while still marked as retrying, so that the page says so.
      await show({ kind: 'unknown', message, logs: page.cause.logs });
      return;
    } finally {
      retrying = false;
    }
    // What failed again, the harness or only its page, has drawn the new failure itself.
    const failedAgain = current !== undefined && current !== page;
    if (host.runtimeReady() && !failedAgain) close();
  }

  function close(): void {
    const wasSignedOut = current?.drawnSignedOut === true;
    current = undefined;
    host.log('[desktop] startup failure page closed: the retry recovered');
    // Behind the wall the harness page cannot be opened, so the sign-in page takes the window back.
    if (wasSignedOut && !host.wall.admitted && !host.quitting()) host.showCurrent();
  }

  return Object.freeze({
    get visible() {
      return current !== undefined;
    },
    get model() {
      return current?.model;
    },
    show,
    async redraw() {
      if (current) await host.render(current.model);
    },
    act,
    dismiss() {
      current = undefined;
    },
  });
}
