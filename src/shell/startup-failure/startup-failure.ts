import {
  type SignInWall,
  STARTUP_FAILURE_ACTIONS,
  STARTUP_FAILURE_PAGE,
} from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import { isOneOf } from '../../common/records.ts';
import type { ActionOutcome } from '../channels.ts';
import type { CoreServices } from '../core-services.ts';
import { failurePage } from '../window/window-content.ts';
import {
  buildStartupFailureViewModel,
  type StartupFailureCause,
  type StartupFailureViewModel,
} from './failure-model.ts';

/** What went wrong with the agent, as the one page tells it that may be shown to nobody signed in. */
export interface StartupFailure {
  /** Until it is known that the agent is well, also while a person tries again. */
  readonly visible: boolean;
  readonly cause: StartupFailureCause | undefined;
  readonly model: StartupFailureViewModel | undefined;
  /** False only while the app quits. */
  show(cause: StartupFailureCause): boolean;
  dismiss(): void;
  /** Leaves the window to whatever belongs there, until `retry` has its answer. */
  hide(): void;
  /** `attempt` answers whether the agent runs. False when another attempt is on its way. */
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

  const draw = () => windowContent.put('startup failure', failurePage(core));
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
    draw();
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
      // What failed again, the harness or only its page, has drawn the new failure itself.
      if (current && current !== page) return;
      if (recovered) {
        dismiss();
        log('[desktop] startup failure page closed: the retry recovered');
      } else if (current) draw();
    } catch (error) {
      const message = describeError(error);
      log(`[desktop] startup failure page: retry failed to run: ${message}`);
      // Shown while still marked as retrying, so that the page says so.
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
  /** Answers whether the agent runs then. */
  readonly retry: (cause: StartupFailureCause) => Promise<boolean>;
  readonly exportDiagnostics: (cause: StartupFailureCause) => Promise<ActionOutcome>;
  readonly quit: () => void;
}

/** The page's three buttons. */
export async function runFailureAction(
  failure: StartupFailure,
  wall: SignInWall,
  action: unknown,
  { retry, exportDiagnostics, quit }: FailureActions,
): Promise<ActionOutcome> {
  const { cause } = failure;
  if (!cause || !isOneOf(STARTUP_FAILURE_ACTIONS, action)) return { ok: false };
  const pass = { ...STARTUP_FAILURE_PAGE, action };
  if (!wall.allows('act on the startup failure page', pass)) return { ok: false };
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
