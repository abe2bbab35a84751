import { writeTextAtomic } from '../../common/atomic-files.ts';
import type { EnvironmentName } from '../../common/brand.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';

/**
 * Variable with the path of a file in which a smoke test finds the harness's address, including the
 * token.
 */
const SMOKE_LAUNCH_URL_FILE_VARIABLE = 'ZAVRO_SMOKE_HARNESS_URL_FILE';

/** Returns the path of that file. Production builds never write the token to a file. */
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
