import { describeError } from '../common/errors.ts';
import { fillIn, type Language, textsIn } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import { settleAll } from '../common/wait.ts';
import type { MessageOptions } from '../platform/platform.ts';
import { eraseCloudFileCopies, eraseHarnessData } from './erase-harness-data.ts';
import type { SessionManager } from './session.ts';
import type { SessionListeners } from './session-listeners.ts';
import type { OpenSignInGateOptions } from './sign-in-gate.ts';
import type { SignInWall } from './sign-in-wall.ts';
import { eraseFailedTexts, eraseTexts, signOutTexts } from './texts.ts';

/** "erase" also deletes all data of the harness on this computer. */
export type SignOutGesture = 'sign-out' | 'erase';

export interface SignOut {
  /** True from the question to the user until the following sign-in page is done. */
  readonly running: boolean;
  /** Asks the user to confirm first. Never rejects: errors are shown to the user. */
  signOutAndReturnToGate(gesture?: SignOutGesture): Promise<void>;
  /**
   * Call when the app quits, which must wait for the result. Resolves when a confirmed sign-out is
   * complete. It no longer waits for services that are still starting.
   */
  finishForQuit(): Promise<void>;
}

export interface SignOutOptions {
  readonly session: SessionManager;
  readonly wall: SignInWall;
  readonly locale: () => Language;
  readonly quitting: () => boolean;
  readonly harnessHome: string;
  /** The harness's working folder. */
  readonly launchRoot: string;
  readonly log: Log;

  /**
   * Shows a message, on top of the main window if there is one. Resolves to the index of the chosen
   * button.
   */
  readonly showMessage: (message: MessageOptions) => Promise<number>;
  readonly showUnexpectedError: (error: unknown) => void;

  /** Shows that the user is leaving. Called before `servicesReady` has resolved. */
  readonly showLeaving: () => void;
  /** Resolves when every service has started, because each must take part in the sign-out. */
  readonly servicesReady: Promise<void>;
  readonly raiseSignInWall: () => void;
  readonly stopHarnessBehindTheWall: () => Promise<void>;
  readonly sessionListeners: Pick<SessionListeners, 'signingOut' | 'signedOut'>;
  /**
   * Deletes what pages have stored, and refuses further changes until the next launch. Nothing may
   * write to the home while it is being deleted.
   */
  readonly erasePageStorage: () => Promise<void>;
  /** Deletes the app's logs, which name the websites that the agent has opened. */
  readonly eraseLogs: () => Promise<void>;
  readonly openSignInGate: (options: OpenSignInGateOptions) => Promise<void>;
  /** Called when `running` has become false. The session may have ended in the meantime. */
  readonly onFinished: () => void;
}

export function createSignOut(options: SignOutOptions): SignOut {
  const { session, wall, locale, quitting, harnessHome, launchRoot, log } = options;
  let running = false;
  /**
   * Created when the user has confirmed. Resolves when the sign-out and the deletion are complete.
   */
  let completion: PromiseWithResolvers<void> | undefined;
  const quitBegun = Promise.withResolvers<void>();

  return Object.freeze<SignOut>({
    get running() {
      return running;
    },
    async signOutAndReturnToGate(gesture = 'sign-out') {
      if (running || !wall.admitted || quitting()) return;
      running = true;
      try {
        await signOutOnce(gesture);
      } catch (error) {
        options.showUnexpectedError(error);
      } finally {
        completion?.resolve();
        running = false;
      }
      options.onFinished();
    },
    async finishForQuit() {
      quitBegun.resolve();
      await completion?.promise;
    },
  });

  async function signOutOnce(gesture: SignOutGesture): Promise<void> {
    const { kind } = await runSignOut({
      confirm: () => confirm(gesture),
      async prepare() {
        completion = Promise.withResolvers();
        options.showLeaving();
        await Promise.race([options.servicesReady, quitBegun.promise]);
      },
      raiseWall: options.raiseSignInWall,
      stopHarness: options.stopHarnessBehindTheWall,
      endSession,
      notifySignedOut: options.sessionListeners.signedOut,
      eraseLocalData,
      returnToGate() {
        completion?.resolve();
        return options.openSignInGate({ afterSignOut: true });
      },
      log: (line) => log(`[desktop] sign-out: ${line}`),
    });
    if (kind === 'cancelled') log('[desktop] sign-out cancelled; still signed in');
  }

  async function endSession(): Promise<void> {
    session.beginSignOut();
    await options.sessionListeners.signingOut();
    await session.signOut();
  }

  async function confirm(gesture: SignOutGesture): Promise<SignOutGesture | 'cancel'> {
    const question =
      gesture === 'erase'
        ? eraseLocalDataConfirmation(locale(), harnessHome)
        : signOutConfirmation(locale());
    return (await options.showMessage(question)) === CONFIRM ? gesture : 'cancel';
  }

  async function eraseLocalData(): Promise<void> {
    try {
      await settleAll([
        options.erasePageStorage(),
        options.eraseLogs(),
        eraseHarnessData(harnessHome),
        eraseCloudFileCopies(launchRoot),
      ]);
    } catch (error) {
      // Without this message, the sign-in page would make the user believe that everything is
      // deleted.
      void options.showMessage(eraseFailedMessage(locale(), harnessHome)).catch(() => {});
      throw error;
    }
    log(`[desktop] erased the local Harness data under ${harnessHome}`);
  }
}

export interface SignOutSteps {
  readonly confirm: () => Promise<SignOutGesture | 'cancel'>;
  readonly prepare: () => Promise<void>;
  readonly raiseWall: () => void;
  readonly stopHarness: () => Promise<void>;
  readonly endSession: () => Promise<void>;
  readonly notifySignedOut: () => Promise<void>;
  readonly eraseLocalData: () => Promise<void>;
  readonly returnToGate: () => Promise<void>;
  readonly log: Log;
}

export type SignOutResult =
  { readonly kind: 'cancelled' } | { readonly kind: 'signed-out'; readonly erased: boolean };

/**
 * Runs the steps of a sign-out. If one fails, the next ones still run, because the user wants to be
 * signed out.
 */
export async function runSignOut(steps: SignOutSteps): Promise<SignOutResult> {
  const request = await steps.confirm();
  if (request === 'cancel') return { kind: 'cancelled' };

  await steps.prepare();
  steps.raiseWall();
  await attempt('stopping Harness', steps.stopHarness);
  await attempt('ending the session', steps.endSession);
  await steps.notifySignedOut();
  const erased =
    request === 'erase' && (await attempt('erasing the local data', steps.eraseLocalData));
  if (request === 'erase' && !erased) {
    steps.log('the local data was NOT erased; it is still on this machine');
  }
  await steps.returnToGate();
  return { kind: 'signed-out', erased };

  async function attempt(what: string, step: () => Promise<void>): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (error) {
      steps.log(`${what} failed: ${describeError(error)}`);
      return false;
    }
  }
}

const CANCEL = 0;
const CONFIRM = 1;

function signOutConfirmation(language: Language): MessageOptions {
  const { title, message, detail, cancel, confirm } = textsIn(signOutTexts, language);
  const buttons = [cancel, confirm];
  return { title, message, detail, buttons, defaultIndex: CONFIRM, cancelIndex: CANCEL };
}

/**
 * Creates the question before erasing. The Return key cancels, because erased data cannot be
 * restored.
 */
function eraseLocalDataConfirmation(language: Language, harnessHome: string): MessageOptions {
  const texts = textsIn(eraseTexts, language);
  const paragraphs = [texts.whatIsDeleted, texts.noWayBack, texts.nextSignIn];
  return {
    title: texts.title,
    message: texts.message,
    detail: fillIn(paragraphs.join('\n\n'), { home: harnessHome }),
    buttons: [texts.cancel, texts.confirm],
    defaultIndex: CANCEL,
    cancelIndex: CANCEL,
  };
}

function eraseFailedMessage(language: Language, harnessHome: string): MessageOptions {
  const { title, message, detail, close } = textsIn(eraseFailedTexts, language);
  return {
    title,
    message,
    detail: fillIn(detail, { home: harnessHome }),
    buttons: [close],
    defaultIndex: 0,
    cancelIndex: 0,
  };
}
