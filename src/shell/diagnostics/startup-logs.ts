import { newestEntries } from './newest-entries.ts';

const STARTUP_LOG = /^startup-[\w.-]+\.log$/;
const MAX_STARTUP_LOGS = 3;

/** Returns the logs of the harness's latest starts, the newest first. */
export async function newestStartupLogs(folder: string) {
  const { entries, ...listing } = await newestEntries(folder, (name) => STARTUP_LOG.test(name));
  return { ...listing, files: entries.slice(0, MAX_STARTUP_LOGS).map(({ name }) => name) };
}
