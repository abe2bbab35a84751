import { checkWorkspace, keepWorkspaceAnswer } from '../account/index.ts';
import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import {
  createConnectorRegistry,
  DEV_CONNECTOR_POLL_VARIABLE,
  developmentToolPollInterval,
  registerConnectorIpcHandlers,
} from '../connectors/index.ts';
import type { Basics } from './basics.ts';
import type { AppContext } from './context.ts';
import { startOptionalServer } from './optional-server.ts';

/** The servers whose tools people connect. Their list is loaded behind this, however slow the network. */
export async function startConnectors(app: AppContext, basics: Basics): Promise<void> {
  const { platform, account, harness, quitSteps } = app;
  const { application } = platform;
  const { environment, session, requests, push } = basics;
  const log: Log = (line) => basics.log(`[connectors] ${line}`);
  const { intervalMs, note } = developmentToolPollInterval({
    packaged: application.packaged,
    environment: environment.name,
    variable: process.env[DEV_CONNECTOR_POLL_VARIABLE],
  });
  if (note) log(note);

  const registry = createConnectorRegistry({
    userDataDirectory: basics.userData,
    secretStore: platform.secretStore,
    toolPollIntervalMs: intervalMs,
    locale: basics.locale(),
    openExternal: platform.openExternal,
    session,
    environment,
    getWorkspaceSlug: () => askForWorkspace(basics),
    logger: log,
  });
  registerConnectorIpcHandlers({ requests, push, registry });
  harness.provide(() => {
    const { info } = registry.bridge;
    return { connectorsBridge: info && { port: info.port, token: info.bridgeToken } };
  });
  account.accompany({ enter: registry.refresh, leave: registry.clearForSignOut });
  const stopListening = application.onResume(() => {
    registry.onSystemResume().catch((error: unknown) => {
      log(`resume — stage=retry code=unexpected_error (${describeError(error)})`);
    });
  });
  quitSteps.atOnce.push(stopListening);
  quitSteps.together.push(registry.stop);
  await startOptionalServer(registry.start, 'the bridge did not start', log);
}

/** The workspace may have changed since the sign-in. */
async function askForWorkspace({ session, environment, request }: Basics): Promise<string | null> {
  const asked = session.getState();
  const accessToken = await session.getAccessToken();
  if (!accessToken) return null;
  const { appOrigin } = environment.auth;
  const check = await checkWorkspace({ appOrigin, accessToken, request });
  keepWorkspaceAnswer(session, asked, check);
  return check.kind === 'ok' ? check.slug : null;
}
