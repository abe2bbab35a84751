/** What the app and the harness must agree on. The stand-in harness reads the same values. */

/** Starts a line on standard error; one JSON object follows it directly. */
export const PLUGIN_FAILURE_PREFIX = '[ravk-plugin-failures] ';
export const PLUGIN_FAILURE_VERSION = 1;
export const PLUGIN_STARTUP_PHASES = ['resolve', 'import', 'apply'] as const;

/** Each starts a line on standard output; one JSON object follows it directly. */
export const AUTOMATION_NOTIFY_PREFIX = '[desk-automation-notify] ';
export const QUESTION_NOTIFY_PREFIX = '[desk-question-notify] ';
