import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject, writeJsonAtomic } from '../../common/atomic-files.ts';
import { isRecord } from '../../common/records.ts';
import { OUTER_ORIGIN } from './outer-server.ts';

/** Far beyond every screen; the browser keeps a speck of the window in its last corner. */
const FAR = 1_000_000;

/**
 * A browser cannot open a window hidden: it shows it where it last stood, empty, long before the app
 * has something to show. So before each start that place is written into the browser's settings as
 * one that nobody notices. Nor is any window to begin zoomed: the app itself knows how large its page was.
 */
export function prepareFirstWindow(profileDirectory: string): void {
  const directory = join(profileDirectory, 'Default');
  const path = join(directory, 'Preferences');
  // A new profile has none, and the browser replaces one that it cannot read.
  const preferences = readJsonObject(path);
  const browser = isRecord(preferences?.browser) ? preferences.browser : {};
  const partition = isRecord(preferences?.partition) ? preferences.partition : {};
  const policy = isRecord(preferences?.policy) ? preferences.policy : {};
  const place = {
    left: FAR,
    top: FAR,
    right: FAR + 1,
    bottom: FAR + 1,
    maximized: false,
    work_area_left: 0,
    work_area_top: 0,
    work_area_right: 0,
    work_area_bottom: 0,
  };
  mkdirSync(directory, { recursive: true });
  writeJsonAtomic(path, {
    ...preferences,
    // Else any frame opens the person's mail program over whatever they do, also while the agent browses.
    policy: { ...policy, url_blocklist: ['mailto:*'] },
    partition: { ...partition, per_host_zoom_levels: {} },
    browser: { ...browser, app_window_placement: { [`_${windowClass()}`]: place } },
  });
}

/** Of all the app's windows on a Linux desktop. */
export function windowClass(): string {
  return `crx_${outerAppId()}`;
}

/** How the browser names an installed app: half a digest, its digits written as a to p. */
export function outerAppId(): string {
  const origin = createHash('sha256').update(OUTER_ORIGIN).digest();
  const digits = createHash('sha256').update(origin).digest('hex').slice(0, 32);
  return digits.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
}
