import { fetchWorkspace, signedInState } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import {
  createConnectorRegistry,
  DEV_CONNECTOR_POLL_VARIABLE,
  developmentToolPollInterval,
  registerConnectorIpcHandlers,
  TOOL_POLL_INTERVAL_MS,
} from '../../connectors/index.ts';
import type { AppServices } from '../app-services.ts';
import { startOptionalServer } from './optional-server.ts';

/**
 * Starts the connectors. Their catalog loads in the background, because the network can be slow. A
 * manual refresh also calls `onManualRefresh`.
 */
export async function startConnectors(
  services: AppServices,
  { onManualRefresh }: { readonly onManualRefresh: () => void },
): Promise<void> {
  const { platform, environment, account, harness, wall, window, requests, quitSteps } = services;
  const { session } = account;
  const { appOrigin } = environment.auth;
  const log: Log = (line) => services.log(`[connectors] ${line}`);
  const { intervalMs, note } = connectorPollInterval(services);
  if (note) log(note);

  const registry = createConnectorRegistry({
    userData: services.userData,
    secretStore: platform.secretStore,
    toolPollIntervalMs: intervalMs,
    locale: services.locale,
    openExternal: platform.openExternal,
    showMessage: (message) => platform.dialogs.showMessage(message, window.current),
    copyText: platform.clipboard.writeText,
    raiseWindow: () => window.raise('user'),
    session,
    environment,
    getWorkspaceSlug: () => fetchWorkspace({ appOrigin, session, request: platform.request }),
    logger: log,
  });
  registerConnectorIpcHandlers({ requests, push: window.push, registry, onManualRefresh });
  harness.addServices(() => {
    const { info } = registry.bridge;
    return { connectorsBridge: info && { port: info.port, token: info.bridgeToken } };
  });
  account.addSessionListener({
    signOutStep: 'clearing connector credentials',
    onSignIn: () =>
      registry
        .refresh()
        .catch((error) => log(`catalog refresh after sign-in failed: ${describeError(error)}`)),
    onSigningOut: registry.clearForSignOut,
  });
  // The user's organization may become known only after the sign-in.
  session.subscribe(() => {
    const waits = signedInState(session) && wall.admitted && !registry.directoryKnown();
    if (waits) void registry.refresh();
  });
  const stopListening = platform.application.onResume(() => {
    registry.onSystemResume().catch((error: unknown) => {
      log(`resume — stage=retry code=unexpected_error (${describeError(error)})`);
    });
  });
  quitSteps.synchronous.push(stopListening);
  quitSteps.parallel.push(registry.stop);
  await startOptionalServer(registry.start, 'the bridge did not start', log);
}

/** Returns the interval for checking the connectors' tools, and a note about it for the log. */
export function connectorPollInterval({ platform, environment }: AppServices) {
  const { intervalMs = TOOL_POLL_INTERVAL_MS, note } = developmentToolPollInterval({
    packaged: platform.application.packaged,
    environment: environment.name,
    variable: process.env[DEV_CONNECTOR_POLL_VARIABLE],
  });
  return { intervalMs, note };
}
