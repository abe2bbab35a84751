/** Constants that the app and the harness must agree on. The stand-in harness uses them too. */

/** Starts a line on standard error. One JSON object follows directly. */
export const PLUGIN_FAILURE_PREFIX = '[ravk-plugin-failures] ';
export const PLUGIN_FAILURE_VERSION = 1;
export const PLUGIN_STARTUP_PHASES = ['resolve', 'import', 'apply'] as const;

/** Each of these starts a line on standard output. One JSON object follows directly. */
export const AUTOMATION_NOTIFY_PREFIX = '[desk-automation-notify] ';
export const QUESTION_NOTIFY_PREFIX = '[desk-question-notify] ';
