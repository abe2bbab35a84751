import { describeError } from '../common/errors.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import { isCertificateDateError } from './auth-error.ts';
import { AuthStoreError } from './auth-store.ts';
import type { LoginOutcome, SessionManager } from './session.ts';
import { type LoginNotice, type LoginStage, loginNotice } from './sign-in-page.ts';
import type { WorkspaceCheck } from './workspace-check.ts';

/** An action of the user on the sign-in page or its window. */
export interface LoginAction {
  readonly type: 'start' | 'cancel' | 'closed';
}

/** What the sign-in page shows. A notice is shown only once. */
export interface SignInPageState {
  readonly stage: LoginStage;
  readonly notice?: string | undefined;
}

export interface SignInLoopOptions {
  readonly session: SessionManager;
  /** Shows the page. Resolves to the next action of the user. */
  readonly showGate: (view: SignInPageState) => Promise<LoginAction>;
  readonly checkWorkspace: (accessToken: string) => Promise<WorkspaceCheck>;
  readonly prewarmHarness: () => void;
  readonly locale: () => Language;
  readonly summonWindow: () => void;
  readonly notice: string | undefined;
  readonly log: Log;
}

/** Result of a sign-in in the browser. */
type Decision =
  | { readonly type: 'admitted'; readonly line: string; readonly workspace?: Workspace }
  | { readonly type: 'restored' }
  | { readonly type: 'refused'; readonly line: string; readonly notice?: LoginNotice };

/** The system browser could not be opened. The user can still open the link in another one. */
interface Unopened {
  readonly type: 'unopened';
  readonly decision: Promise<Decision | LoginAction>;
}

interface Workspace {
  readonly slug: string;
  readonly name: string;
}

/**
 * Shows the sign-in page until the user has signed in, or the window is closed. "restored" means
 * that the keychain was unlocked, and the session from the last start can be read again.
 */
export async function runSignInGate(
  options: SignInLoopOptions,
): Promise<{ readonly kind: 'signed-in' | 'restored' | 'quit' }> {
  const { session, showGate, locale, log } = options;
  options.prewarmHarness();
  let view: SignInPageState = { stage: 'start', notice: options.notice };
  let signIn: Promise<Decision | LoginAction | Unopened> | undefined;
  try {
    for (;;) {
      const page = showGate(view);
      const event = await (signIn ? Promise.race([page, signIn]) : page);
      if (event.type === 'closed') return { kind: 'quit' };
      signIn = undefined;
      switch (event.type) {
        case 'start':
          try {
            const { completed, browserOpened } = await session.startLogin();
            const decision = completed.then(decide);
            const unopened = browserOpened.then<Awaited<typeof decision> | Unopened>((opened) =>
              opened ? decision : { type: 'unopened', decision },
            );
            signIn = Promise.race([decision, unopened]);
            view = { stage: 'waiting' };
          } catch (error) {
            log(`starting the browser sign-in failed: ${describeError(error)}`);
            view = { stage: 'start', notice: loginNotice(noticeForStartError(error), locale()) };
          }
          break;
        case 'unopened':
          signIn = event.decision;
          view = { stage: 'unopened' };
          break;
        case 'cancel':
          await cancelLogin();
          await endSession();
          view = { stage: 'start' };
          break;
        case 'refused':
          log(event.line);
          await endSession();
          view = { stage: 'failed', notice: event.notice && loginNotice(event.notice, locale()) };
          break;
        case 'admitted':
          log(event.line);
          if (event.workspace) {
            session.rememberWorkspace(event.workspace.slug, event.workspace.name);
          }
          return { kind: 'signed-in' };
        case 'restored':
          log('the stored session can be read again');
          return { kind: 'restored' };
      }
    }
  } finally {
    if (signIn) await cancelLogin();
  }

  /** Changes nothing, so that the user can cancel while the server is being asked. */
  async function decide(outcome: LoginOutcome): Promise<Decision | LoginAction> {
    switch (outcome.kind) {
      case 'cancelled':
        return { type: 'cancel' };
      case 'failed':
        return refused(`sign-in failed (${outcome.code}): ${outcome.message}`);
      case 'incomplete': {
        const detail = outcome.detail ? `: ${outcome.detail}` : '';
        return refused(`sign-in not completed (${outcome.reason})${detail}`);
      }
    }
    options.summonWindow();
    switch (outcome.kind) {
      case 'no-organization':
        return refused(
          'sign-in refused: the account belongs to no organization',
          'no-organization',
        );
      case 'multiple-organizations':
        return refused(
          'sign-in refused: the account belongs to several organizations',
          'multiple-organizations',
        );
      case 'not-stored':
        return refused(`the session could not be stored: ${outcome.message}`, 'not-stored');
      case 'signed-in':
        return decideByWorkspace();
      case 'restored':
        return { type: 'restored' };
    }
  }

  async function decideByWorkspace(): Promise<Decision> {
    const accessToken = await session.getAccessToken();
    const check = accessToken && (await options.checkWorkspace(accessToken));
    if (!check || session.getState().status !== 'signed-in') {
      return refused('the session was gone before the workspace check could run', 'session-lost');
    }
    switch (check.kind) {
      case 'ok':
        return { type: 'admitted', line: `workspace confirmed: ${check.slug}`, workspace: check };
      case 'failed':
        return {
          type: 'admitted',
          line: `workspace check unavailable, admitting anyway: ${check.message}`,
        };
      case 'not-invited':
        return refused('signed in, but the account belongs to no workspace', 'not-invited');
      case 'profile-required':
        return refused('signed in, but the account has no completed profile', 'profile-required');
      case 'unauthorized':
        return refused(
          'the server rejected this session at the workspace check',
          'session-rejected',
        );
      case 'refused':
        return refused(`the workspace check was refused: ${check.message}`, 'workspace-refused');
    }
  }

  async function cancelLogin(): Promise<void> {
    await attempt('could not stop the sign-in poll', session.cancelLogin());
  }

  /** Signs the user out, because the sign-in page must not cover a running session. */
  async function endSession(): Promise<void> {
    if (session.getState().status !== 'signed-in') return;
    await attempt('could not end the session', session.signOut());
  }

  async function attempt(failure: string, step: Promise<void>): Promise<void> {
    try {
      await step;
    } catch (error) {
      log(`${failure}: ${describeError(error)}`);
    }
  }
}

function noticeForStartError(error: unknown): LoginNotice {
  if (error instanceof AuthStoreError) return 'keychain-locked';
  return isCertificateDateError(error) ? 'clock-wrong' : 'start-failed';
}

function refused(line: string, notice?: LoginNotice): Decision {
  return { type: 'refused', line, ...(notice && { notice }) };
}
