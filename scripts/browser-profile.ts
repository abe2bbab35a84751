import { cpSync, existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Left by the set-up step, which tries the browser. */
export const PREPARED_PROFILE = join(dirname(import.meta.dirname), '.cache', 'browser-profile');

/** Saves a browser's first start the installation; without a prepared profile it takes a little longer. */
export function copyPreparedProfile(directory: string): void {
  if (existsSync(PREPARED_PROFILE)) cpSync(PREPARED_PROFILE, directory, { recursive: true });
}
