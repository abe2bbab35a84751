export { ensureProfilePnpmShim } from './command-shims.ts';
export {
  type AssistantMaterialsLaunch,
  type HarnessServices,
  harnessHostExecutable,
} from './launch.ts';
export {
  readHarnessPreference,
  resolveHarnessLocale,
  resolveHarnessThemePreference,
} from './preferences.ts';
export { HarnessRuntime, type HarnessRuntimeOptions } from './runtime.ts';
export { prewarmShellEnvironment } from './shell-environment.ts';
export type {
  HarnessFailureReason,
  HarnessPhase,
  HarnessSnapshot,
  PluginStartupFailure,
} from './snapshot.ts';
