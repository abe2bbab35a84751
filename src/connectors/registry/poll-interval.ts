import type { EnvironmentName } from '../../common/brand.ts';
import { isInstalledNonDevelopment } from '../../common/environment.ts';
import { MAX_TIMER_MS } from '../../common/wait.ts';

export const DEV_CONNECTOR_POLL_VARIABLE = 'ZAVRO_DEV_CONNECTOR_POLL_MS';
const SHORTEST = 5000;

/** How often a developer wants connectors to be polled, and what the log should say of that wish. */
export function developmentToolPollInterval(options: {
  readonly packaged: boolean;
  readonly environment: EnvironmentName;
  /** The variable's value. */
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
  if (!(intervalMs >= SHORTEST && intervalMs <= MAX_TIMER_MS)) {
    const range = `between ${SHORTEST} and ${MAX_TIMER_MS}`;
    return ignored(`${JSON.stringify(value)} is not a whole number of milliseconds ${range}`);
  }
  const effect = `connectors poll every ${intervalMs} ms (development only)`;
  return { intervalMs, note: `${DEV_CONNECTOR_POLL_VARIABLE}=${intervalMs}: ${effect}` };
}
