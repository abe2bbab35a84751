import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';

/**
 * Starts a server that the app can do without. When it fails, the log says `failure` and the kind of
 * error, and there is no answer.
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
