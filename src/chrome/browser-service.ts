import type { AgentBrowserLifecycleEvent } from '../browser/index.ts';
import { errorClassOf } from '../common/errors.ts';
import { createQueue } from '../common/queue.ts';
import type { Unsubscribe } from '../common/signal.ts';
import { type BridgeInfo, createConnectorsBridge } from '../harness/index.ts';
import type {
  AgentBrowserLog,
  AgentClipboards,
  BrowserChoiceStore,
  HighRiskSettingsStore,
  SiteRuleStore,
} from '../page-automation/index.ts';
import type { ChromeConnections } from './connection.ts';
import type { ChromeBridge } from './link/bridge.ts';
import { createExtensionSafetySettings } from './safety-settings.ts';
import { ChromeConfirmBroker } from './session/confirm-broker.ts';
import { createChromeDisplayLink } from './session/display-link.ts';
import { ChromeOperations, type ChromeOperationsOptions } from './session/operations.ts';
import { createChromeTabs } from './tabs/chrome-tabs.ts';
import { createTabClaims } from './tabs/tab-claims.ts';
import { ChromeExecutor } from './tools/executor.ts';
import type { ChromeLook } from './tools/look-client.ts';
import { createChromeToolHandler } from './tools/tool-handler.ts';
import { CHROME_TOOLS } from './tools/tool-set.ts';
import { createChromeWriter } from './writing/writer.ts';

export interface ChromeBrowserServiceOptions {
  readonly bridge: ChromeConnections & Pick<ChromeBridge, 'status'>;
  readonly choice: Pick<BrowserChoiceStore, 'get' | 'onChange'>;
  readonly siteRules: SiteRuleStore;
  readonly highRisk: HighRiskSettingsStore;
  readonly clipboards: Pick<AgentClipboards, 'of'>;
  readonly signedIn: () => boolean;
  readonly display: Omit<ChromeOperationsOptions, 'log'>;
  readonly look: ChromeLook;
  /** Returns the addresses of the app's own services, which no page may reach. */
  readonly protectedUrls: () => readonly string[];
  readonly log: AgentBrowserLog;
}

/** Serves the agent's tools for the user's Chrome while the user has chosen it. */
export interface ChromeBrowserService {
  readonly operations: ChromeOperations;
  readonly confirmBroker: ChromeConfirmBroker;
  readonly executor: ChromeExecutor;
  /** Undefined while the tools are not served. */
  readonly info: BridgeInfo | undefined;
  /** Call when the harness's browser plugin starts or stops. */
  setPluginActive(active: boolean): void;
  lifecycle(event: AgentBrowserLifecycleEvent): void;
  /**
   * Gives the agent's tabs back to the user, so that the next user's agent does not get them. Does
   * not wait for Chrome, which may be busy: the user wants to be signed out.
   */
  giveTabsBack(): void;
  /** Rejects if the tools cannot be served. */
  start(): Promise<BridgeInfo>;
  stop(): Promise<void>;
}

export function createChromeBrowserService(
  options: ChromeBrowserServiceOptions,
): ChromeBrowserService {
  const { bridge, choice, clipboards, display, look, protectedUrls, log } = options;
  const operations = new ChromeOperations({ ...display, log });
  const confirmBroker = new ChromeConfirmBroker({ locale: display.locale, log });
  const safety = createExtensionSafetySettings({ ...options, connections: bridge });
  const { siteRules, highRisk } = safety;
  const tabs = createChromeTabs({ protectedUrls, siteRules, operations, log });
  const writes = createChromeWriter({
    host: tabs.host,
    siteRules,
    highRisk,
    clipboards,
    broker: confirmBroker,
    operations,
    log,
  });
  const executor = new ChromeExecutor({ ...tabs, bridge, operations, writes, look, log });
  const claims = createTabClaims({ ...tabs.addresses, groups: tabs.groups, log });
  operations.onConfirmAnswer(({ id, answer, sessionId }) => {
    const taken = confirmBroker.answer(id, answer, 'chrome', sessionId);
    if (taken.ok) return;
    if (taken.code === 'confirm-in-app') return display.reveal(sessionId);
    log(`a confirmation answer from Chrome was not taken; session=${sessionId} code=${taken.code}`);
  });

  /**
   * True while the harness runs its browser plugin. Without the plugin, the user's choice of
   * browser does not matter.
   */
  let pluginActive = false;
  let listed: boolean | undefined;
  const enqueue = createQueue();
  const server = createConnectorsBridge({
    serverName: 'chrome',
    onToolCall: createChromeToolHandler({ executor, isChosen, log }),
    logger: (line) => log(line.replace(/^connectors bridge: /, 'MCP: ')),
  });

  async function isChosen(): Promise<boolean> {
    if (!pluginActive) return false;
    try {
      return (await choice.get()).browser === 'chrome';
    } catch (error) {
      log('browser choice unreadable; treating it as the built-in browser', errorClassOf(error));
      return false;
    }
  }

  /** Offers the tools to the harness only while they can be used. */
  function sync(): Promise<void> {
    return enqueue(async () => {
      const chosen = await isChosen();
      if (chosen === listed) return;
      listed = chosen;
      server.setTools(chosen ? CHROME_TOOLS : []);
      log(`tool surface: ${chosen ? 'chrome' : 'built-in browser'}`);
    });
  }

  function setPluginActive(active: boolean): void {
    if (active === pluginActive) return;
    pluginActive = active;
    if (!active) operations.endAllTurns();
    void sync();
  }

  /** True from a sign-out until Chrome, which may not be running, has dissolved the tab groups. */
  let mustReleaseTabs = false;

  async function releaseTabs(): Promise<void> {
    const link = bridge.current();
    if (!mustReleaseTabs || !link) return;
    mustReleaseTabs = false;
    try {
      await tabs.access.request(link, 'session.release', {});
    } catch (error) {
      mustReleaseTabs = true;
      log('the tabs were not given back after the sign-out', errorClassOf(error));
    }
  }

  let ends: readonly Unsubscribe[] = [];

  return Object.freeze<ChromeBrowserService>({
    operations,
    confirmBroker,
    executor,
    get info() {
      return server.info;
    },
    setPluginActive,
    lifecycle(event) {
      if (event.event === 'provider-started') setPluginActive(true);
      if (event.event === 'provider-stopped') setPluginActive(false);
      if (event.event === 'turn-ended') operations.turnEnded(event.sessionId, event.turn);
    },

    giveTabsBack() {
      operations.endAllTurns();
      for (const tab of tabs.groups.forgetAll()) tabs.access.detach(tab);
      mustReleaseTabs = true;
      void releaseTabs();
    },

    async start() {
      const info = await server.start();
      const connection = bridge.current();
      if (connection) claims.watch(connection);
      ends = [
        bridge.onConnection(claims.watch),
        bridge.onConnection(() => void releaseTabs()),
        choice.onChange(() => void sync()),
        createChromeDisplayLink({ connections: bridge, operations, log }),
      ];
      await sync();
      return info;
    },

    async stop() {
      for (const end of ends) end();
      ends = [];
      operations.dispose();
      confirmBroker.dispose();
      safety.dispose();
      await server.stop();
    },
  });
}
