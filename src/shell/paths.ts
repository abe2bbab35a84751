import { join } from 'node:path';
import type { CoreServices } from './core-services.ts';

type OnPlatform = Pick<CoreServices, 'platform'>;

/** The harness's own folder: its profiles, sessions and settings. */
export function ravkHomePath({ platform }: OnPlatform): string {
  return join(platform.application.path('userData'), 'harness');
}

/** Where the harness works. */
export function launchRootPath({ platform }: OnPlatform): string {
  return join(platform.application.path('userData'), 'launch-root');
}

export function deskLogFilePath({ platform }: OnPlatform): string {
  return join(platform.application.path('logs'), 'harness.log');
}
