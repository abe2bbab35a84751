import {
  createCreditUsageBridge,
  createGatewayStatusBridge,
  createLoginBridge,
  createSessionBridge,
} from '../account/page.ts';
import { createDesktopBrowserBridge } from '../browser/guests/page.ts';
import { createAgentBrowserBridge } from '../browser/tabs/page.ts';
import { createChromeBridgeBridge, createChromeConfirmBridge } from '../chrome/page.ts';
import { createCloudSpaceBridge } from '../cloud-space/page.ts';
import { DEVELOPMENT_MODE_ARGUMENT } from '../common/brand.ts';
import { isHarnessUrl } from '../common/page-address.ts';
import { createRequestMethods, type PageChannel, type PagePush } from '../common/page-channel.ts';
import { createConnectorsPageBridge } from '../connectors/page.ts';
import {
  createLibraryBridge,
  createMyFilesBridge,
  createTeamSpaceBridge,
} from '../library/page.ts';
import {
  createBrowserChoiceBridge,
  createHighRiskBridge,
  createSiteRulesBridge,
} from '../page-automation/settings/page.ts';
import type { PageBridgeHost } from '../platform/platform.ts';
import {
  automationRequests,
  desktopRequests,
  openAutomationSession,
  openQuestionSession,
  questionRequests,
  settingsToggled,
  sidebarToggled,
  webImportProgress,
  webImportRequests,
  whatsNewRequests,
} from '../shell/page-api.ts';
import { createWorkspaceAssistantsBridge } from '../skills/assistants/page.ts';
import { createSkillMarketBridge } from '../skills/market/page.ts';
import { createAssistantMaterialsBridge } from '../skills/materials/page.ts';
import { createLocalSkillsBridge } from '../skills/personal/page.ts';
import { createAssistantUploadBridge } from '../skills/upload/page.ts';
import { createCurrentWorkspaceBridge } from '../skills/workspace/page.ts';
import { createAutomationMigrationBridge } from './automation-migration.ts';
import { createLocaleBridge } from './locale.ts';
import { createStartupFailureBridge } from './startup-failure.ts';
import { createUpdatesBridge } from './updates/bridge.ts';
import type { UpdateDisplay } from './updates/update-display.ts';

/**
 * Returns the global members for a page. The harness's page and the app's own pages get some that
 * other pages lack.
 */
export function createPageGlobals(
  { address, arguments: argv }: Pick<PageBridgeHost, 'address' | 'arguments'>,
  channel: PageChannel,
  updateDisplay: Omit<UpdateDisplay, 'mount'>,
) {
  const listenTo = (push: PagePush<[]>) => (listener: () => void) =>
    channel.subscribe(push, listener);
  return {
    __RAVK_DIRECTORY_PICKER__: Object.freeze({
      pick: () => channel.request(desktopRequests.pickDirectory),
    }),
    ravkDesktop: Object.freeze({
      restartHarness: () => channel.request(desktopRequests.restartHarness),
      openInFinder: (path: string) => channel.request(desktopRequests.openPath, path),
      ...(isHarnessUrl(address) && {
        protocolVersion: 1,
        browser: createDesktopBrowserBridge(channel),
        automationMigration: createAutomationMigrationBridge(channel),
        agentBrowser: createAgentBrowserBridge(channel),
        siteRules: createSiteRulesBridge(channel),
        highRisk: createHighRiskBridge(channel),
        browserChoice: createBrowserChoiceBridge(channel),
        chromeBridge: createChromeBridgeBridge(channel),
        chromeConfirm: createChromeConfirmBridge(channel),
      }),
    }),
    ...(address.startsWith('file:') && { ravkStartupFailure: createStartupFailureBridge(channel) }),
    ravkWebImport: Object.freeze({
      ...createRequestMethods(channel, webImportRequests),
      onProgress: (listener: (line: string) => void) =>
        channel.subscribe(webImportProgress, listener),
    }),
    ravkLogin: createLoginBridge(channel),
    ravkConnectors: createConnectorsPageBridge(channel),
    ravkLibrary: createLibraryBridge(channel),
    ravkMyFiles: createMyFilesBridge(channel),
    ravkTeamSpace: createTeamSpaceBridge(channel),
    ravkCloudSpace: createCloudSpaceBridge(channel),
    ravkSkillMarket: createSkillMarketBridge(channel),
    ravkLocalSkills: createLocalSkillsBridge(channel),
    ravkCurrentWorkspace: createCurrentWorkspaceBridge(channel),
    ravkWorkspaceAssistants: createWorkspaceAssistantsBridge(channel),
    ravkAssistantMaterials: createAssistantMaterialsBridge(channel),
    ravkAssistantUpload: createAssistantUploadBridge(channel),
    __RAVK_LOCALE__: createLocaleBridge(channel, updateDisplay.setLocale),
    ravkSession: createSessionBridge(channel),
    ...(isHarnessUrl(address) && {
      ravkSettingsShortcut: Object.freeze({ onToggle: listenTo(settingsToggled) }),
      ravkSidebarShortcut: Object.freeze({ onToggle: listenTo(sidebarToggled) }),
    }),
    ravkCreditUsage: createCreditUsageBridge(channel),
    ravkGatewayStatus: createGatewayStatusBridge(channel),
    ravkAutomation: Object.freeze({
      ...createRequestMethods(channel, automationRequests),
      onOpenSession: listenTo(openAutomationSession),
    }),
    ravkQuestionNotifications: Object.freeze({
      ...createRequestMethods(channel, questionRequests),
      onOpenSession: listenTo(openQuestionSession),
    }),
    ravkWhatsNew: Object.freeze(createRequestMethods(channel, whatsNewRequests)),
    ravkDesktopMode: Object.freeze({ development: argv.includes(DEVELOPMENT_MODE_ARGUMENT) }),
    ravkUpdates: createUpdatesBridge(channel, updateDisplay),
  };
}
