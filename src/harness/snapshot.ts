export type HarnessPhase = 'idle' | 'starting' | 'ready' | 'stopping' | 'failed';

export type HarnessFailureReason = 'harness-exit' | 'startup-timeout' | 'backup-refused';

/** A plugin of the harness that did not start, as the harness reported it. */
export interface PluginStartupFailure {
  readonly phase: string;
  readonly entryId: string;
  readonly module: string;
  readonly package?: { readonly name: string; readonly version?: string; readonly dir?: string };
  readonly chain: readonly string[];
  readonly code?: string;
  readonly missingServices?: readonly string[];
  readonly message: string;
}

/** The state of the harness at one moment. */
export interface HarnessSnapshot {
  readonly phase: HarnessPhase;
  /** English text for the log and for the details on the failure page. */
  readonly message: string;
  readonly launchDirectory: string | undefined;
  /** Still set after a crash. Use it only in the phase "ready". */
  readonly url: string | undefined;
  /** The launch token, which is secret. */
  readonly authToken: string | undefined;
  readonly pluginFailures: readonly PluginStartupFailure[];
  /** Set only in the phase "failed". Undefined there if a file of the installation is missing. */
  readonly failureReason: HarnessFailureReason | undefined;
  /** The last 200 log lines, redacted and without timestamps. */
  readonly logs: readonly string[];
}
