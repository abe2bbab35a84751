import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Returns the environment for the browser on Linux. */
export function linuxEnvironment(
  profileDirectory: string,
  language: string | undefined,
): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const isUnicode = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return {
    ...process.env,
    // Otherwise the browser never responds if its profile has Chinese letters in its path.
    ...(!isUnicode && { LC_ALL: 'C.UTF-8' }),
    PATH: `${createIdleTools(profileDirectory)}:${process.env.PATH}`,
    // Otherwise crash reports would go to the folder of the user's own browser.
    BREAKPAD_DUMP_LOCATION: crashFolder(profileDirectory),
    // On Linux, the browser ignores the switch for the language of its own texts.
    ...(language && { LANGUAGE: language.replace('-', '_') }),
  };
}

/**
 * Deletes the browser's crash reports. They contain the memory of crashed pages, including
 * passwords, and are never used.
 */
export function deleteCrashReports(profileDirectory: string): void {
  try {
    rmSync(crashFolder(profileDirectory), { recursive: true, force: true, maxRetries: 3 });
  } catch {
    // The next start deletes them.
  }
}

const crashFolder = (profileDirectory: string) => join(profileDirectory, 'crashes');

/**
 * Creates a folder with replacements for system tools that do nothing. With the real ones, the
 * browser would add the outer page to the user's application menu, where it would open an empty
 * window.
 */
function createIdleTools(profileDirectory: string): string {
  const directory = join(profileDirectory, 'idle-tools');
  mkdirSync(directory, { recursive: true });
  for (const name of ['xdg-desktop-menu', 'xdg-icon-resource']) {
    writeFileSync(join(directory, name), '#!/bin/sh\n', { mode: 0o755 });
  }
  return directory;
}
