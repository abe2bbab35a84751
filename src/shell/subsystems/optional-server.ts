import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';

/**
 * Starts a server that the app does not depend on. If it fails, logs `failure` with the error's
 * class and returns undefined.
 */
export async function startOptionalServer<Connection>(
  start: () => Promise<Connection>,
  failure: string,
  log: Log,
): Promise<Connection | undefined> {
  try {
    return await start();
  } catch (error) {
    log(`${failure}; error=${errorClassOf(error)}`);
    return undefined;
  }
}
