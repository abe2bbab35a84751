import { askForWorkspace } from '../../account/index.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import {
  createConnectorRegistry,
  DEV_CONNECTOR_POLL_VARIABLE,
  developmentToolPollInterval,
  registerConnectorIpcHandlers,
  TOOL_POLL_INTERVAL_MS,
} from '../../connectors/index.ts';
import type { House } from '../house.ts';
import { startOptionalServer } from './optional-server.ts';

/**
 * The servers whose tools people connect. Their list is loaded behind this, however slow the network.
 * What people see beside it is read anew with it when they ask for that.
 */
export async function startConnectors(
  house: House,
  { onManualRefresh }: { readonly onManualRefresh: () => void },
): Promise<void> {
  const { platform, environment, account, harness, wall, window, requests, quitSteps } = house;
  const { session } = account;
  const { appOrigin } = environment.auth;
  const log: Log = (line) => house.log(`[connectors] ${line}`);
  const { intervalMs, note } = connectorPollInterval(house);
  if (note) log(note);

  const registry = createConnectorRegistry({
    userData: house.userData,
    secretStore: platform.secretStore,
    toolPollIntervalMs: intervalMs,
    locale: house.locale,
    openExternal: platform.openExternal,
    session,
    environment,
    getWorkspaceSlug: () => askForWorkspace({ appOrigin, session, request: platform.request }),
    logger: log,
  });
  registerConnectorIpcHandlers({ requests, push: window.push, registry, onManualRefresh });
  harness.provide(() => {
    const { info } = registry.bridge;
    return { connectorsBridge: info && { port: info.port, token: info.bridgeToken } };
  });
  account.accompany({
    parting: 'clearing connector credentials',
    enter: () =>
      registry
        .refresh()
        .catch((error) => log(`catalog refresh after sign-in failed: ${describeError(error)}`)),
    leave: registry.clearForSignOut,
  });
  // Who they are, and where they work, may be learned only after they were let in.
  session.subscribe(({ status }) => {
    const waits = status === 'signed-in' && wall.admitted && !registry.directoryKnown();
    if (waits) void registry.refresh();
  });
  const stopListening = platform.application.onResume(() => {
    registry.onSystemResume().catch((error: unknown) => {
      log(`resume — stage=retry code=unexpected_error (${describeError(error)})`);
    });
  });
  quitSteps.atOnce.push(stopListening);
  quitSteps.together.push(registry.stop);
  await startOptionalServer(registry.start, 'the bridge did not start', log);
}

/** How often the servers are asked what is new, and what the log should say of that. */
export function connectorPollInterval({ platform, environment }: House) {
  const { intervalMs = TOOL_POLL_INTERVAL_MS, note } = developmentToolPollInterval({
    packaged: platform.application.packaged,
    environment: environment.name,
    variable: process.env[DEV_CONNECTOR_POLL_VARIABLE],
  });
  return { intervalMs, note };
}
