import { join } from 'node:path';

/**
 * Returns the folder of the web profile. It is a package whose dependencies are the harness's
 * plugins.
 */
export function webProfilePath(ravkHome: string): string {
  return join(ravkHome, 'profiles', 'web');
}

export function profilePackageJsonPath(ravkHome: string): string {
  return join(webProfilePath(ravkHome), 'package.json');
}

/** Returns the file that adds plugins to the profile and configures existing ones. */
export function profileCordisPatchPath(ravkHome: string): string {
  return join(webProfilePath(ravkHome), 'cordis.patch.yml');
}

export function profilePackagesPath(ravkHome: string): string {
  return join(webProfilePath(ravkHome), 'node_modules');
}

/** The app's own files in a home: settings for the agent's browser, and the storage of pages. */
export const BROWSER_SETTINGS_FOLDER = '.desktop-browser';
export const PAGE_STORAGE_FILENAME = 'desktop-storage.json';

/** Paths of the app's own files, relative to a home. */
export const OWN_SETTINGS: readonly string[] = [
  BROWSER_SETTINGS_FOLDER,
  join(webProfilePath(''), PAGE_STORAGE_FILENAME),
];
