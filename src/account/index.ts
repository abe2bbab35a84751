export { createOrvaneAuthClient } from './auth-client.ts';
export { createAuthStore } from './auth-store.ts';
export { resumeErasing } from './erase-harness-data.ts';
export { createCreditUsageReader } from './gateway/credit-usage.ts';
export { createCreditUsageChangeSignal } from './gateway/credit-usage-signal.ts';
export { createModelGateway } from './gateway/model-gateway.ts';
export { gatewayBaseUrl } from './gateway/start-broker.ts';
export { createGatewayStatusService } from './gateway/status.ts';
export { createIdentityWatch, type IdentityWatch } from './identity-watch.ts';
export { creditUsageChanged, STARTUP_FAILURE_ACTIONS } from './page-api.ts';
export { registerAccountRequests } from './page-requests.ts';
export { withServerRedirects } from './server-redirects.ts';
export {
  type AppServerAccess,
  type AppServerRequest,
  type AppServerResponse,
  askAppServer,
  parseServerAddress,
  parseWebAddress,
  type ResponseConditions,
  type ServerAddressRequest,
  workspaceUrl,
} from './server-requests.ts';
export { openAppServerStream } from './server-stream.ts';
export {
  type SessionManager,
  type SignedInState,
  signedInState,
  signedInUserId,
  signedInWorkspace,
} from './session.ts';
export { type SessionGuard, startSessionGuard, watchSessionDuringBoot } from './session-guard.ts';
export { createSessionListeners, type SessionListener } from './session-listeners.ts';
export { createSessionManager } from './session-manager.ts';
export { createSignInGate, type SignInGate } from './sign-in-gate.ts';
export { signedOutNotice } from './sign-in-page.ts';
export { createSignInWall, type SignInWall, STARTUP_FAILURE_PAGE } from './sign-in-wall.ts';
export { createSignOut } from './sign-out.ts';
export { checkWorkspace, fetchWorkspace } from './workspace-check.ts';
