export { captureInCssPixels } from './actions/capture.ts';
export { chooseFiles, realPathOf } from './actions/choose-files.ts';
export { type Click, clickElement } from './actions/click-element.ts';
export { clip } from './actions/clip.ts';
export {
  callOn,
  type ElementBox,
  type ElementRef,
  elementBox,
  nodeCommand,
  type ResolvedElement,
  refOf,
  resolveElement,
} from './actions/elements.ts';
export { evaluate } from './actions/evaluate.ts';
export { COMMAND_KEY, DELETE_KEY, parseAgentKey } from './actions/keys.ts';
export { pageFunction } from './actions/page-function.ts';
export {
  type ActionArguments,
  type ActionContext,
  type PageAction,
  type PageHost,
  type PageInfo,
  type PageTab,
  sendCommand,
} from './actions/page-host.ts';
export { position } from './actions/position.ts';
export { badRequest, notInteractable } from './actions/refusals.ts';
export { sendInputTo } from './actions/reserved-input.ts';
export { selectOptions } from './actions/select-options.ts';
export { startTyping } from './actions/start-typing.ts';
export {
  confirmationTargetOf,
  findElement,
  inspectWriteTarget,
  secretField,
  type WriteTarget,
  writeNeedsInspection,
} from './actions/write-target.ts';
export { agentNavigationBlock } from './addresses/address-policy.ts';
export { describeAgentBlock, hostOf, urlHost } from './addresses/guest-addresses.ts';
export { AgentBrowserError } from './agent-browser-error.ts';
export { describeBlockedAction } from './blocked-actions.ts';
export type { CdpEvent, CdpTransport } from './cdp-transport.ts';
export type { BrowserGuests } from './guests/browser-guests.ts';
export { registerBrowserIpcHandlers } from './guests/page-requests.ts';
export { browserIdentityOf } from './guests/partition-names.ts';
export { createSidebarBrowser } from './guests/sidebar-browser.ts';
export { AGENT_HANDOFF_REASONS, type AgentHandoff, parseHandoffRequest } from './handoff.ts';
export { isSessionId } from './harness-ids.ts';
export { type AgentBrowserLog, createAgentBrowserLog } from './log.ts';
export { type AutomatedPage, attachWithoutDialogs, suppressFileDialogs } from './page-dialogs.ts';
export type { BrowserChoice } from './settings/browser-choice.ts';
export {
  type BrowserChoiceStore,
  createBrowserChoiceStore,
} from './settings/browser-choice-store.ts';
export { HighRiskConfirmations, MAX_IMPACT_LENGTH } from './settings/high-risk-confirmations.ts';
export type { HighRiskReason } from './settings/high-risk-judgement.ts';
export { highRiskReasonsFor } from './settings/high-risk-reasons.ts';
export {
  DEFAULT_HIGH_RISK_KEYWORDS,
  DEFAULT_HIGH_RISK_SETTINGS,
  parseHighRiskKeywords,
} from './settings/high-risk-settings.ts';
export {
  createHighRiskSettingsStore,
  type HighRiskSettingsStore,
} from './settings/high-risk-settings-store.ts';
export type { SettingsOwner } from './settings/owner-document.ts';
export {
  registerBrowserChoiceIpcHandlers,
  registerHighRiskIpcHandlers,
  registerSiteRulesIpcHandlers,
} from './settings/page-requests.ts';
export { decideSiteAccess, describeSiteDenial, type SiteDecision } from './settings/site-access.ts';
export { siteHostOf } from './settings/site-pattern.ts';
export { parseSiteRule, type SiteRule } from './settings/site-rule.ts';
export { createSiteRuleStore, type SiteRuleStore } from './settings/site-rule-store.ts';
export { answerSiteRulesRequest } from './settings/site-rules-request.ts';
export { formatAgentSnapshot } from './snapshot/outline.ts';
export { AGENT_SNAPSHOT_ACTIONS } from './snapshot/snapshot.ts';
export { DEFAULT_TABLE_PAGE_ROWS, MAX_TABLE_PAGE_ROWS } from './tables/read-table.ts';
export { AGENT_TABLE_ACTIONS } from './tables/table-actions.ts';
export type { AgentBrowserLifecycleEvent } from './tabs/agent-requests.ts';
export { createDesktopAgentTabs } from './tabs/desktop-agent-tabs.ts';
export { registerAgentBrowserIpcHandlers } from './tabs/page-requests.ts';
export { createAgentBrowserRpcServer } from './tabs/rpc-server.ts';
export { originOf, secureWindow } from './window-security.ts';
