import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject, writeJsonAtomic } from '../../../common/atomic-files.ts';
import { isRecord } from '../../../common/records.ts';
import { OUTER_ORIGIN } from '../outer-server.ts';

/**
 * Coordinate beyond every screen. The browser corrects it, so that one pixel of the window stays
 * visible in a corner.
 */
const OFFSCREEN = 1_000_000;

/**
 * Edits the browser's settings before a start. The browser cannot open a hidden window: it shows an
 * empty one in its last position, long before the app has something to show. So that position is
 * moved off the screen. Stored zoom levels are removed, because the app restores the zoom itself.
 */
export function prepareFirstWindow(profileDirectory: string): void {
  const directory = join(profileDirectory, 'Default');
  const path = join(directory, 'Preferences');
  // A new profile has no settings, and the browser replaces unreadable ones.
  const preferences = readJsonObject(path);
  const browser = isRecord(preferences?.browser) ? preferences.browser : {};
  const partition = isRecord(preferences?.partition) ? preferences.partition : {};
  const policy = isRecord(preferences?.policy) ? preferences.policy : {};
  const placement = {
    left: OFFSCREEN,
    top: OFFSCREEN,
    right: OFFSCREEN + 1,
    bottom: OFFSCREEN + 1,
    maximized: false,
    work_area_left: 0,
    work_area_top: 0,
    work_area_right: 0,
    work_area_bottom: 0,
  };
  mkdirSync(directory, { recursive: true });
  writeJsonAtomic(path, {
    ...preferences,
    // Otherwise any frame could open the user's mail program, also while the agent browses.
    policy: { ...policy, url_blocklist: ['mailto:*'] },
    // The outer page has the language of the app, so the browser would offer to translate it.
    translate: { enabled: false },
    partition: { ...partition, per_host_zoom_levels: {} },
    browser: { ...browser, app_window_placement: { [`_${windowClass()}`]: placement } },
  });
}

/** Returns the window class (WM_CLASS) of all the app's windows on a Linux desktop. */
export function windowClass(): string {
  return `crx_${outerAppId()}`;
}

/**
 * Returns the browser's ID of the outer page: half of a hash, with the letters a to p as digits.
 */
export function outerAppId(): string {
  const origin = createHash('sha256').update(OUTER_ORIGIN).digest();
  const digits = createHash('sha256').update(origin).digest('hex').slice(0, 32);
  return digits.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
}
