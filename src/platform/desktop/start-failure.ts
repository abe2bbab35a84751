import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { describeFully } from '../../common/errors.ts';
import { describeThisRun } from './this-run.ts';
import { createTools } from './tools.ts';

/** For an app that could not be loaded or put together; so this needs as little of it as it can. */
export async function showStartFailure(error: unknown): Promise<void> {
  const { system, settings } = describeThisRun();
  const tools = createTools({ system, standIn: settings.desktopTools });
  await tools.showError(`${BRAND_SHORT_NAME} encountered an error`, describeFully(error));
}
