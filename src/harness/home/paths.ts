import { join } from 'node:path';

/** A package of its own, whose dependencies are the harness's plugins. */
export function webProfilePath(ravkHome: string): string {
  return join(ravkHome, 'profiles', 'web');
}

export function profilePackageJsonPath(ravkHome: string): string {
  return join(webProfilePath(ravkHome), 'package.json');
}

/** Which plugins the profile adds, and how it configures those that are there. */
export function profileCordisPatchPath(ravkHome: string): string {
  return join(webProfilePath(ravkHome), 'cordis.patch.yml');
}

export function profilePackagesPath(ravkHome: string): string {
  return join(webProfilePath(ravkHome), 'node_modules');
}

/** The stores of the app itself, for what a person lets the agent's browser do, and what pages remember. */
export const BROWSER_SETTINGS_FOLDER = '.desktop-browser';
export const PAGE_STORAGE_FILENAME = 'desktop-storage.json';

/** Their paths in a home. */
export const OWN_SETTINGS: readonly string[] = [
  BROWSER_SETTINGS_FOLDER,
  join(webProfilePath(''), PAGE_STORAGE_FILENAME),
];
