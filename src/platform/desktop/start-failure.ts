import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { describeWithStack } from '../../common/errors.ts';
import { createDesktopTools } from './desktop-tools.ts';
import { getRunInfo } from './run-info.ts';

/** For an app that could not be loaded or put together; so this needs as little of it as it can. */
export async function showStartFailure(error: unknown): Promise<void> {
  const { system, settings } = getRunInfo();
  const tools = createDesktopTools({ system, standIn: settings.desktopTools });
  await tools.showError(`${BRAND_SHORT_NAME} encountered an error`, describeWithStack(error));
}
