import {
  type SignInWall,
  STARTUP_FAILURE_ACTIONS,
  STARTUP_FAILURE_PAGE,
} from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import { isOneOf } from '../../common/records.ts';
import type { CoreServices } from '../core-services.ts';
import type { ActionOutcome } from '../page-api.ts';
import { failurePage } from '../window/window-content.ts';
import {
  buildStartupFailureViewModel,
  type StartupFailureCause,
  type StartupFailureViewModel,
} from './failure-model.ts';

/** State of the page that the app shows if the agent could not start, even before a sign-in. */
export interface StartupFailure {
  /** True until the agent runs again, also during a retry. */
  readonly visible: boolean;
  readonly cause: StartupFailureCause | undefined;
  readonly model: StartupFailureViewModel | undefined;
  /** Shows the page. Returns false if the app quits or the sign-in wall forbids it. */
  show(cause: StartupFailureCause): boolean;
  dismiss(): void;
  /** Hides the page until `retry` has finished. */
  hide(): void;
  /**
   * Runs a retry. `attempt` returns true if the agent runs again. Returns false if another retry is
   * running.
   */
  retry(attempt: (cause: StartupFailureCause) => Promise<boolean>): Promise<boolean>;
}

interface FailurePage {
  readonly cause: StartupFailureCause;
  readonly model: StartupFailureViewModel;
}

export function createStartupFailure(core: CoreServices): StartupFailure {
  const { environment, wall, windowContent, log } = core;
  let current: FailurePage | undefined;
  let retrying = false;

  const showPage = () => windowContent.put('startup failure', failurePage(core));
  const hide = () => windowContent.clear('startup failure');

  function show(cause: StartupFailureCause): boolean {
    if (core.quitting()) return false;
    if (!wall.allows('show the startup failure page', STARTUP_FAILURE_PAGE)) return false;
    const model = buildStartupFailureViewModel({
      cause,
      locale: core.locale(),
      productName: environment.identity.productName,
      retried: retrying,
    });
    current = { cause, model };
    log(`[desktop] startup failure page shown (${cause.kind})`);
    showPage();
    return true;
  }

  function dismiss(): void {
    current = undefined;
    hide();
  }

  async function retryFrom(
    page: FailurePage,
    attempt: (cause: StartupFailureCause) => Promise<boolean>,
  ): Promise<void> {
    try {
      const recovered = await attempt(page.cause);
      // The harness or its page has failed again and has shown the new failure itself.
      if (current && current !== page) return;
      if (recovered) {
        dismiss();
        log('[desktop] startup failure page closed: the retry recovered');
      } else if (current) showPage();
    } catch (error) {
      const message = describeError(error);
      log(`[desktop] startup failure page: retry failed to run: ${message}`);
      // `retrying` is still set, so that the page mentions the retry.
      show({ kind: 'unknown', message, logs: page.cause.logs });
    }
  }

  return Object.freeze<StartupFailure>({
    get visible() {
      return current !== undefined;
    },
    get cause() {
      return current?.cause;
    },
    get model() {
      return current?.model;
    },
    show,
    dismiss,
    hide,
    async retry(attempt) {
      if (retrying || !current) return false;
      retrying = true;
      await retryFrom(current, attempt);
      retrying = false;
      return true;
    },
  });
}

export interface FailureActions {
  /** Returns true if the agent runs again. */
  readonly retry: (cause: StartupFailureCause) => Promise<boolean>;
  readonly exportDiagnostics: (cause: StartupFailureCause) => Promise<ActionOutcome>;
  readonly quit: () => void;
}

/** Runs the action of one of the page's three buttons. */
export async function runFailureAction(
  failure: StartupFailure,
  wall: SignInWall,
  action: unknown,
  { retry, exportDiagnostics, quit }: FailureActions,
): Promise<ActionOutcome> {
  const { cause } = failure;
  if (!cause || !isOneOf(STARTUP_FAILURE_ACTIONS, action)) return { ok: false };
  const permission = { ...STARTUP_FAILURE_PAGE, action };
  if (!wall.allows('act on the startup failure page', permission)) return { ok: false };
  switch (action) {
    case 'retry':
      return { ok: await failure.retry(retry) };
    case 'export-diagnostics':
      return exportDiagnostics(cause);
    case 'quit':
      quit();
      return { ok: true };
  }
}
