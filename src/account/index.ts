export { createOrvaneAuthClient } from './auth-client.ts';
export { type AuthStore, createAuthStore } from './auth-store.ts';
export {
  authorizedScope,
  endpoint,
  sendAuthorized,
  sendBounded,
} from './server-requests.ts';
export type {
  LoginOutcome,
  SessionManager,
  SessionState,
  SessionUser,
  SignedOutReason,
} from './session.ts';
export type { SessionGuard, SessionGuardOptions } from './session-guard.ts';
export { createSessionManager } from './session-manager.ts';
export type {
  LoginAction,
  OpenSignInGateOptions,
  SignInGate,
  SignInGateOptions,
} from './sign-in-gate.ts';
export type { LoginStage, LoginViewModel } from './sign-in-page.ts';
export { createSignInWall, type SignInWall, STARTUP_FAILURE_PAGE } from './sign-in-wall.ts';
export type { SignOut, SignOutGesture, SignOutOptions } from './sign-out.ts';
export type { WorkspaceCheck } from './workspace-check.ts';
