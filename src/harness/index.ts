export {
  createHarnessApi,
  type HarnessAccess,
  type HarnessApi,
} from './api-client.ts';
export { ensureProfilePnpmShim } from './command-shims.ts';
export { latestHarnessAttemptLogs } from './failure-cause.ts';
export {
  describeMissingSpace,
  describePreUpgradeBackupFailure,
} from './home/backup/backup-failure.ts';
export { shouldOfferWebHomeImport } from './home/import/import-decision.ts';
export { importWebHome, writeSkipDecision } from './home/import/import-web-home.ts';
export { defaultWebHome, previewWebHome, type WebHomePreview } from './home/import/web-home.ts';
export { BROWSER_SETTINGS_FOLDER, PAGE_STORAGE_FILENAME, webProfilePath } from './home/paths.ts';
export { prepareHarnessHome } from './home/prepare-home.ts';
export { runProfileStartupMaintenance } from './home/profile/profile-maintenance.ts';
export { recoverHome } from './home/swap-home.ts';
export { createHarnessWorkspaceResolver, type ResolveWorkspace } from './home/workspace-folders.ts';
export type { LaunchAgentFinding } from './launch-agents/agent.ts';
export {
  auditLaunchAgents,
  type LaunchAgentOptions,
  quarantineAppBundleLaunchAgents,
} from './launch-agents/launch-agents.ts';
export { appBundlePathFromExecutable } from './launch-agents/record.ts';
export {
  type BridgeInfo,
  type BridgeTool,
  type ConnectorsBridge,
  createConnectorsBridge,
  type ToolCallHandler,
  type ToolCallResult,
} from './local-servers/connectors-bridge.ts';
export { createMyFilesRpcServer } from './local-servers/my-files-rpc.ts';
export { createWorkflowSourceRpc } from './local-servers/workflow-source-rpc.ts';
export { createHarnessLog, type HarnessLog } from './log.ts';
export {
  type AutomationNotification,
  type AutomationOutcome,
  type AutomationSkipReason,
  isTaskSession,
  type QuestionNotification,
} from './notification-lines.ts';
export {
  readHarnessPreference,
  resolveHarnessLocale,
  resolveHarnessThemePreference,
  type ThemePreference,
  watchHarnessPreferences,
} from './preferences.ts';
export { HarnessRuntime, type HarnessRuntimeOptions } from './runtime.ts';
export { type HarnessServices, serverUrls } from './services.ts';
export { prewarmShellEnvironment } from './shell-environment.ts';
export type { HarnessSnapshot } from './snapshot.ts';
export { harnessHostExecutable, RUN_AS_SCRIPT_SWITCH } from './spawn-options.ts';
