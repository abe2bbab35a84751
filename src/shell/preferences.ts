import { join } from 'node:path';
import type { Language } from '../common/language.ts';
import {
  readHarnessPreference,
  resolveHarnessLocale,
  resolveHarnessThemePreference,
  type ThemePreference,
} from '../harness/index.ts';
import type { Platform } from '../platform/index.ts';

type Desk = { readonly platform: Platform };

/** The harness's own folder: its profiles, sessions and settings. */
export function ravkHomePath({ platform }: Desk): string {
  return join(platform.application.path('userData'), 'harness');
}

/** Read anew at each call: the person chooses the language in the harness's pages. */
export function harnessLocale(app: Desk): Language {
  return resolveHarnessLocale(readHarnessPreference(ravkHomePath(app), 'locale'));
}

/** Forms, dates and web sites speak it too. Comes before the browser's start. */
export function configureApplicationLocale(app: Desk): void {
  app.platform.application.setLanguage(harnessLocale(app) === 'zh' ? 'zh-CN' : 'en-US');
}

export function harnessThemePreference(app: Desk): ThemePreference {
  return resolveHarnessThemePreference(readHarnessPreference(ravkHomePath(app), 'ui-theme'));
}

/** Where the harness works. */
export function launchRootPath({ platform }: Desk): string {
  return join(platform.application.path('userData'), 'launch-root');
}

export function deskLogFilePath({ platform }: Desk): string {
  return join(platform.application.path('logs'), 'harness.log');
}
