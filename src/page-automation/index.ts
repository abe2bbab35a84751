export {
  type CaptureMethod,
  capture,
  captureInCssPixels,
  INVALID_REF_MESSAGE,
  parseCaptureRequest,
} from './actions/capture.ts';
export {
  chooseFiles,
  findFileField,
  type OpenFileDialog,
  realPathOf,
} from './actions/choose-files.ts';
export { type Click, clickElement } from './actions/click-element.ts';
export { clip } from './actions/clip.ts';
export { CONTENT_BOX } from './actions/content-box.ts';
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
export { imageSize } from './actions/image-size.ts';
export {
  assertFocusTakesText,
  type InputKind,
  inputKindOf,
  noTextField,
} from './actions/input-kind.ts';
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
export { readValue } from './actions/read-value.ts';
export { badRequest, notInteractable } from './actions/refusals.ts';
export { replaceText, setFieldValue } from './actions/replace-text.ts';
export { type CheckFocus, sendInputTo } from './actions/reserved-input.ts';
export { selectOptions } from './actions/select-options.ts';
export { typingProblem } from './actions/typing-result.ts';
export { type UploadErrors, workspaceUploadFiles } from './actions/upload-files.ts';
export { AGENT_WRITE_ACTIONS, isWriteAction, type WriteAction } from './actions/write-actions.ts';
export {
  confirmationTargetOf,
  elementToWrite,
  findElement,
  focusedElement,
  inspectElementOf,
  inspectWriteTarget,
  keywordNamesOf,
  secretField,
  submitMode,
  type WriteTarget,
  writeNeedsInspection,
} from './actions/write-target.ts';
export { type AgentBlockReason, agentNavigationBlock } from './addresses/address-policy.ts';
export {
  describeAgentBlock,
  hostOf,
  isAllowedGuestNavigation,
  leaseFromBootstrapUrl,
  urlHost,
} from './addresses/guest-addresses.ts';
export type { GuestFilterFacts } from './addresses/guest-filter.ts';
export { AgentBrowserError } from './agent-browser-error.ts';
export { type AgentClipboards, createAgentClipboards } from './agent-clipboards.ts';
export type { CdpEvent, CdpTransport } from './cdp-transport.ts';
export { describeBlockedAction, describeBlockedWindow } from './describe-blocked-action.ts';
export {
  type AutomatedPage,
  attachToPage,
  type FileDialog,
  hasTriedToPrint,
  interceptFileDialog,
  suppressFileDialogs,
} from './file-and-print-dialogs.ts';
export { trackFrameLoads } from './frame-loads.ts';
export {
  AGENT_HANDOFF_REASONS,
  type AgentHandoff,
  type AgentHandoffReason,
  parseHandoffRequest,
} from './handoff.ts';
export { isSessionId, isWorkspaceKey } from './harness-ids.ts';
export { type AgentBrowserLog, createAgentBrowserLog } from './log.ts';
export { READABLE_DOCUMENT } from './secrets/readable-document.ts';
export { SECRET_FIELDS } from './secrets/secret-fields.ts';
export type { BrowserChoice } from './settings/browser-choice.ts';
export {
  type BrowserChoiceStore,
  createBrowserChoiceStore,
} from './settings/browser-choice-store.ts';
export {
  type ConfirmationRequest,
  type ConfirmationSubject,
  HighRiskConfirmations,
  MAX_IMPACT_LENGTH,
} from './settings/high-risk-confirmations.ts';
export type { ConfirmationTarget, HighRiskReason } from './settings/high-risk-judgement.ts';
export { highRiskReasonsFor } from './settings/high-risk-reasons.ts';
export {
  DEFAULT_HIGH_RISK_KEYWORDS,
  DEFAULT_HIGH_RISK_SETTINGS,
  type HighRiskSettings,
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
export {
  decideSiteAccess,
  describeSiteDenial,
  type SiteAccess,
  type SiteDecision,
  type SiteDenial,
} from './settings/site-access.ts';
export { siteHostOf } from './settings/site-pattern.ts';
export { parseSiteRule, type SiteRule, type SiteTier } from './settings/site-rule.ts';
export {
  createSiteRuleStore,
  type LegacyTrustedSite,
  type SiteRuleStore,
} from './settings/site-rule-store.ts';
export {
  type AgentSiteRulesRequest,
  answerSiteRulesRequest,
} from './settings/site-rules-request.ts';
export { AGENT_SNAPSHOT_ACTIONS, pdfNote, readOutline } from './snapshot/snapshot.ts';
export { DEFAULT_TABLE_PAGE_ROWS, MAX_TABLE_PAGE_ROWS } from './tables/read-table.ts';
export { AGENT_TABLE_ACTIONS } from './tables/table-actions.ts';
