export type { BrowserGuests } from './guests/browser-guests.ts';
export { registerBrowserIpcHandlers } from './guests/page-requests.ts';
export { browserIdentityOf } from './guests/partition-names.ts';
export { createSidebarBrowser } from './guests/sidebar-browser.ts';
export { type AgentBrowserLog, createAgentBrowserLog } from './log.ts';
export { createBrowserChoiceStore } from './settings/browser-choice-store.ts';
export { createHighRiskSettingsStore } from './settings/high-risk-settings-store.ts';
export type { SettingsOwner } from './settings/owner-document.ts';
export {
  registerBrowserChoiceIpcHandlers,
  registerHighRiskIpcHandlers,
  registerSiteRulesIpcHandlers,
} from './settings/page-requests.ts';
export { createSiteRuleStore } from './settings/site-rule-store.ts';
export { answerSiteRulesRequest } from './settings/site-rules-request.ts';
export { createDesktopAgentTabs } from './tabs/desktop-agent-tabs.ts';
export { registerAgentBrowserIpcHandlers } from './tabs/page-requests.ts';
export { createAgentBrowserRpcServer } from './tabs/rpc-server.ts';
export { originOf, secureWindow } from './window-security.ts';
