import { writeTextAtomic } from '../../common/atomic-files.ts';
import type { EnvironmentName } from '../../common/brand.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';

/** A smoke test opens the harness page itself; it finds the address, token included, in this file. */
const SMOKE_LAUNCH_URL_FILE_VARIABLE = 'ZAVRO_SMOKE_HARNESS_URL_FILE';

/** The file that a smoke test waits for. A production build never writes the token anywhere. */
export function smokeLaunchUrlFile(
  variables: Readonly<Record<string, string | undefined>>,
  environment: EnvironmentName,
): string | undefined {
  const file = variables[SMOKE_LAUNCH_URL_FILE_VARIABLE];
  return environment !== 'production' && file?.trim() ? file : undefined;
}

export function writeSmokeLaunchUrl(file: string, url: string, token: string, log: Log): void {
  const address = new URL(url);
  address.searchParams.set('token', token);
  try {
    writeTextAtomic(file, `${address.href}\n`);
    log(`[desktop] wrote the authenticated Harness URL for ${SMOKE_LAUNCH_URL_FILE_VARIABLE}`);
  } catch (error) {
    log(`[desktop] could not write ${SMOKE_LAUNCH_URL_FILE_VARIABLE}: ${describeError(error)}`);
  }
}
