import { cpSync, existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Created by scripts/try-browser.ts, which the set-up runs. */
export const PREPARED_PROFILE = join(dirname(import.meta.dirname), '.cache', 'browser-profile');

/** Makes the browser's first start faster. Does nothing if there is no prepared profile. */
export function copyPreparedProfile(directory: string): void {
  if (existsSync(PREPARED_PROFILE)) cpSync(PREPARED_PROFILE, directory, { recursive: true });
}
