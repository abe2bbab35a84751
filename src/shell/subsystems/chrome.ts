import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';
import { signedInUserId } from '../../account/index.ts';
import {
  type ChromeBridgeService,
  createChromeBridgeService,
  createChromeBrowserService,
  createChromeConfirmNotifier,
  createChromeLook,
  registerChromeBridgeIpcHandlers,
  registerChromeConfirmIpcHandlers,
} from '../../chrome/index.ts';
import { errorClassOf } from '../../common/errors.ts';
import { harnessHostExecutable, RUN_AS_SCRIPT_SWITCH } from '../../harness/index.ts';
import { createAgentBrowserLog } from '../../page-automation/index.ts';
import type { AppServices } from '../app-services.ts';
import { createNotificationPresenter } from '../notifications/presenter.ts';
import { locateInstallation } from '../process/installation.ts';
import type { AgentBrowser } from './agent-browser.ts';
import { startOptionalServer } from './optional-server.ts';

export interface ChromeDependencies {
  readonly agentBrowser: AgentBrowser;
  /** Shows a session to the user. */
  readonly openSession: (sessionId: string) => void;
}

/** Starts the agent's access to the user's own Chrome, which the user can choose. */
export async function startChrome(
  services: AppServices,
  dependencies: ChromeDependencies,
): Promise<void> {
  const { platform, account, harness, window, requests, quitSteps, locale } = services;
  const { agentBrowser, openSession } = dependencies;
  const { siteRules, highRisk, browserChoice, clipboards, onLifecycle } = agentBrowser;
  const log = createAgentBrowserLog((line) => services.log(`[chrome] ${line}`));
  const page = { requests, push: window.push };
  const { bridge } = startBridge(services);

  const service = createChromeBrowserService({
    bridge,
    choice: browserChoice,
    siteRules,
    highRisk,
    clipboards,
    signedIn: () => signedInUserId(account.session) !== null,
    display: {
      theme: () => (platform.theme.dark ? 'dark' : 'light'),
      locale,
      reveal: openSession,
    },
    look: createChromeLook(harness.access),
    protectedUrls: harness.serviceUrls,
    log,
  });
  const { operations, confirmBroker, executor } = service;
  registerChromeConfirmIpcHandlers(page, confirmBroker, {
    operations,
    bringForward: (sessionId, tabId) => executor.bringForward(sessionId, tabId),
  });
  createChromeConfirmNotifier({
    broker: confirmBroker,
    operations,
    show: createNotificationPresenter(services),
    locale,
    inFront: () => window.current?.visible === true && window.current.focused,
    openSession,
    log,
  });
  harness.addServices(() => {
    const { info } = service;
    return { chromeMcp: info && { port: info.port, token: info.bridgeToken } };
  });
  onLifecycle(service.lifecycle);
  const giveTabsBack = async () => service.giveTabsBack();
  account.addSessionListener({
    signOutStep: "giving the agent's tabs in Chrome back",
    // The last session may have expired, or ended while Chrome was not running.
    onSignIn: giveTabsBack,
    onSignedOut: giveTabsBack,
  });
  // The plugin can connect before the harness reports that it is ready.
  harness.onPhase((phase) => {
    if (phase !== 'ready' && phase !== 'starting') service.setPluginActive(false);
  });
  quitSteps.synchronous.push(platform.theme.onChanged(() => operations.refresh()));
  quitSteps.parallel.push(service.stop);
  await startOptionalServer(service.start, 'the Chrome MCP did not start', log);
}

/** Starts the connection from Chrome to the app. Does not wait until it is open. */
function startBridge(services: AppServices): ChromeBridgeService {
  const { platform, environment, userData, window, requests, quitSteps } = services;
  const { application, presentedSystem, realSystem } = platform;
  const { resourcesDirectory, version, executablePath } = application;
  const log = createAgentBrowserLog((line) => services.log(`[chrome-bridge] ${line}`));
  const { nodeExecutablePath } = locateInstallation(platform);
  const service = createChromeBridgeService({
    system: presentedSystem,
    environment: environment.name,
    userData,
    homeDirectory: homedir(),
    userName: currentUserName(),
    deskVersion: version,
    shippedExtension: join(resourcesDirectory, 'chrome-extension'),
    hostScript: join(resourcesDirectory, 'chrome-native-host.mjs'),
    runtimeExecutable: harnessHostExecutable(realSystem, nodeExecutablePath, executablePath),
    runAsScriptSwitch: RUN_AS_SCRIPT_SWITCH,
    runTool: platform.runTool,
    log,
  });
  const { bridge } = service;
  registerChromeBridgeIpcHandlers(
    { requests, push: window.push },
    { bridge, reveal: platform.revealPath, log },
  );
  quitSteps.parallel.push(service.stop);
  service.start().catch((error) => log('did not start', errorClassOf(error)));
  return service;
}

/** Returns the name of the system account. Some accounts have none. */
function currentUserName(): string {
  try {
    return userInfo().username;
  } catch {
    return process.env.USERNAME ?? process.env.USER ?? 'user';
  }
}
