import type { EnvironmentName } from '../../common/brand.ts';
import { isInstalledNonDevelopment } from '../../common/environment.ts';
import { MAX_TIMER_MS } from '../../common/wait.ts';

export const DEV_CONNECTOR_POLL_VARIABLE = 'ZAVRO_DEV_CONNECTOR_POLL_MS';
const MIN_INTERVAL_MS = 5000;

/** Reads the poll interval that a developer has set. `note` is a line for the log. */
export function developmentToolPollInterval(options: {
  readonly packaged: boolean;
  readonly environment: EnvironmentName;
  /** Value of `DEV_CONNECTOR_POLL_VARIABLE`. */
  readonly variable: string | undefined;
}): { readonly intervalMs?: number; readonly note?: string } {
  const { packaged, environment } = options;
  const value = options.variable?.trim();
  if (!value) return {};
  const ignored = (reason: string) => ({
    note: `${DEV_CONNECTOR_POLL_VARIABLE} ignored: ${reason}`,
  });
  if (isInstalledNonDevelopment(packaged, environment)) {
    return ignored(`an installed ${environment} build keeps the default poll interval`);
  }
  const intervalMs = /^\d+$/.test(value) ? Number(value) : Number.NaN;
  if (!(intervalMs >= MIN_INTERVAL_MS && intervalMs <= MAX_TIMER_MS)) {
    const range = `between ${MIN_INTERVAL_MS} and ${MAX_TIMER_MS}`;
    return ignored(`${JSON.stringify(value)} is not a whole number of milliseconds ${range}`);
  }
  const effect = `connectors poll every ${intervalMs} ms (development only)`;
  return { intervalMs, note: `${DEV_CONNECTOR_POLL_VARIABLE}=${intervalMs}: ${effect}` };
}
