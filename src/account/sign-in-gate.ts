import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { HarnessSnapshot } from '../harness/snapshot.ts';
import type { SessionManager } from './session.ts';
import type { LoginViewModel } from './sign-in-page.ts';
import type { SignInWall } from './sign-in-wall.ts';
import type { WorkspaceCheck } from './workspace-check.ts';

/** What a person does on the sign-in page, or with its window. */
export interface LoginAction {
  readonly type: 'start' | 'cancel' | 'closed';
}

/** What the main window shows while nobody is signed in, and the way from there into the app. */
export interface SignInGate {
  /** The sign-in page waits for a person. */
  readonly waiting: boolean;
  /** Settles when the harness is shown or launched, or when the app quits. */
  openSignInGate(options?: OpenSignInGateOptions): Promise<void>;
  /** Draws the sign-in page once more, into a window that lost it. */
  redrawSignInGate(): Promise<void>;
  resolveLoginAction(action: LoginAction): void;
}

export interface OpenSignInGateOptions {
  /** Starts no harness behind the page. */
  readonly afterSignOut?: boolean;
  /** Absent: what the session's state has to say. */
  readonly notice?: string | undefined;
}

export interface SignInGateOptions {
  readonly session: SessionManager;
  readonly wall: SignInWall;
  readonly checkWorkspace: (accessToken: string) => Promise<WorkspaceCheck>;
  readonly locale: () => Language;
  readonly quitting: () => boolean;
  /** Ends a pre-warmed harness too. */
  readonly quit: () => void;
  readonly log: Log;

  /**
   * Draws the page and raises the window without taking the focus. Settles quietly when a newer
   * page or the end of the window overtook it; rejects when the page could not be loaded.
   */
  readonly drawLoginPage: (model: LoginViewModel) => Promise<unknown>;
  /** Brings the window forward for a person who just signed in in the browser. */
  readonly summonWindow: () => void;
  readonly showSplash: () => Promise<void>;
  readonly startupFailurePageVisible: () => boolean;

  /** Starts and remembers a launch behind the wall; shows its failure itself. */
  readonly prewarmHarness: () => void;
  /** Gives the remembered launch, which is then forgotten. */
  readonly takePrewarm: () => Promise<void> | undefined;
  /** Asks for the models of whoever signed in; true when the list changed. */
  readonly syncGatewayCatalogAfterSignIn: () => Promise<boolean>;
  readonly launchHarness: () => Promise<void>;
  readonly harnessSnapshot: () => HarnessSnapshot;
  readonly openHarness: (url: string) => Promise<void>;
  readonly showRuntimeFailure: (snapshot: HarnessSnapshot) => Promise<void>;
}
