import { join } from 'node:path';
import type { Language } from '../common/language.ts';
import {
  readHarnessPreference,
  resolveHarnessLocale,
  resolveHarnessThemePreference,
  type ThemePreference,
} from '../harness/index.ts';
import type { AppContext } from './context.ts';

/** The harness's own folder: its profiles, sessions and settings. */
export function ravkHomePath({ platform }: Pick<AppContext, 'platform'>): string {
  return join(platform.application.path('userData'), 'harness');
}

/** Read anew at each call: the person chooses the language in the harness's pages. */
export function harnessLocale(app: Pick<AppContext, 'platform'>): Language {
  return resolveHarnessLocale(readHarnessPreference(ravkHomePath(app), 'locale'));
}

/** Forms, dates and web sites speak it too. Comes before the browser's start. */
export function configureApplicationLocale(app: Pick<AppContext, 'platform'>): void {
  app.platform.application.setLanguage(harnessLocale(app) === 'zh' ? 'zh-CN' : 'en-US');
}

export function harnessThemePreference(app: Pick<AppContext, 'platform'>): ThemePreference {
  return resolveHarnessThemePreference(readHarnessPreference(ravkHomePath(app), 'ui-theme'));
}
