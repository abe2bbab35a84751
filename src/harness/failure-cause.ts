const ERROR_OUTPUT = '[stderr] ';
/** The harness repeats its own log records on standard error. They do not explain a failure. */
const BRIDGED_LOG_PREFIX = `${ERROR_OUTPUT}[harness-log] `;
const ATTEMPT_START = /^\s*\[desktop\] (?:launch requested|starting) /;

const ENTRY_FAILURE = /RAVK entry failed:\s*(\S.*)/;
const FATAL_ERROR = /(?:uncaught exception|unhandled rejection):\s*(\S.*)/;
const SIGN_OF_TROUBLE = /\b(?:error|Error|ERROR|failed|Failed|FAILED)\b/;
/** Longer lines are dumps, not explanations. */
const MAX_CAUSE_LENGTH = 200;

const CRASHPAD_UNAVAILABLE = 0xffff7003;

/**
 * Returns the best explanation for the end of the latest harness that its error output contains.
 */
export function extractFailureCause(logLines: readonly string[]): string | undefined {
  const output = errorOutput(logLines);
  const isExplanation = (text: string) => text !== '' && text.length < MAX_CAUSE_LENGTH;
  return (
    firstMatch(output, ENTRY_FAILURE) ??
    firstMatch(output, FATAL_ERROR) ??
    output.findLast((text) => isExplanation(text) && SIGN_OF_TROUBLE.test(text)) ??
    output.slice(-1).find(isExplanation)
  );
}

/** Returns the reason that the harness gave for not starting at all. */
export function extractRavkEntryFailureCause(logLines: readonly string[]): string | undefined {
  return firstMatch(errorOutput(logLines), ENTRY_FAILURE);
}

export function formatExitCode(code: number): string {
  // Windows exit codes arrive as signed or unsigned numbers.
  const unsigned = code >>> 0;
  const hex = `0x${unsigned.toString(16).toUpperCase().padStart(8, '0')}`;
  return unsigned === CRASHPAD_UNAVAILABLE
    ? `exit code ${unsigned} (${hex}, Crashpad handler unavailable)`
    : `exit code ${code} (${hex})`;
}

function errorOutput(logLines: readonly string[]): readonly string[] {
  return latestHarnessAttemptLogs(logLines)
    .filter((line) => line.startsWith(ERROR_OUTPUT))
    .map((line) => line.slice(ERROR_OUTPUT.length).trim());
}

/**
 * Returns the log lines since the latest launch, without the log records that the harness repeats.
 */
export function latestHarnessAttemptLogs(logLines: readonly string[]): readonly string[] {
  const start = logLines.findLastIndex((line) => ATTEMPT_START.test(line));
  return logLines.slice(start + 1).filter((line) => !line.startsWith(BRIDGED_LOG_PREFIX));
}

function firstMatch(texts: readonly string[], pattern: RegExp): string | undefined {
  for (const text of texts) {
    const found = pattern.exec(text)?.[1];
    if (found !== undefined) return found;
  }
  return undefined;
}
