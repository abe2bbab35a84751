import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { describeWithStack } from '../../common/errors.ts';
import { createDesktopTools } from './desktop-tools.ts';
import { getRunInfo } from './run-info.ts';

/**
 * Shows an error that occurred while the app was loading. Imports as little as possible, because
 * the error may be in any module.
 */
export async function showStartFailure(error: unknown): Promise<void> {
  const { system, settings } = getRunInfo();
  const tools = createDesktopTools({ system, standIn: settings.desktopTools });
  await tools.showError(`${BRAND_SHORT_NAME} encountered an error`, describeWithStack(error));
}
