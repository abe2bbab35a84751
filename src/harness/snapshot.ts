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

/** What the rest of the app knows of the harness at one moment. */
export interface HarnessSnapshot {
  readonly phase: HarnessPhase;
  /** English, for the log and the failure page's details. */
  readonly message: string;
  readonly launchDirectory: string | undefined;
  /** Outlives a crash: whoever hands it on reads it only in phase "ready". */
  readonly url: string | undefined;
  /** The launch token. Secret. */
  readonly authToken: string | undefined;
  readonly pluginFailures: readonly PluginStartupFailure[];
  /** With phase "failed" alone; absent there when a file of the installation is missing. */
  readonly failureReason: HarnessFailureReason | undefined;
  /** The last 200 log lines, redacted and unstamped. */
  readonly logs: readonly string[];
}
