import { join } from 'node:path';
import type { CoreServices } from './core-services.ts';

type OnPlatform = Pick<CoreServices, 'platform'>;

/** Returns the harness's home, which holds its profiles, sessions and settings. */
export function ravkHomePath({ platform }: OnPlatform): string {
  return join(platform.application.path('userData'), 'harness');
}

/** Returns the harness's working directory. */
export function launchRootPath({ platform }: OnPlatform): string {
  return join(platform.application.path('userData'), 'launch-root');
}

export function deskLogFilePath({ platform }: OnPlatform): string {
  return join(platform.application.path('logs'), 'harness.log');
}
