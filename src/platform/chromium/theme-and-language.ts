import type { Theme } from '../platform.ts';
import type { AppLanguage } from './language.ts';
import type { View } from './view.ts';

export interface ThemeAndLanguage {
  readonly theme: Theme;
  readonly language: AppLanguage;
}

/**
 * Gives a page the app's theme and language. Until the page draws its own background, it shows the
 * given color, or the content behind it for "clear", or by default the browser's color.
 */
export function applyThemeAndLanguage(
  view: View,
  { theme, language }: ThemeAndLanguage,
  background?: string,
): View {
  const { session } = view;
  if (background !== undefined) {
    const color = background === 'clear' ? { r: 0, g: 0, b: 0, a: 0 } : parseColor(background);
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color });
  }
  const applyTheme = () =>
    session.tell('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value: theme.dark ? 'dark' : 'light' }],
    });
  applyTheme();
  // The language list that the browser reports to pages does not change the format of dates and
  // numbers.
  const applyLanguage = () => {
    if (language.tag) session.tell('Emulation.setLocaleOverride', { locale: language.tag });
  };
  applyLanguage();
  void session.ended.then(theme.onChanged(applyTheme));
  void session.ended.then(language.onChanged(applyLanguage));
  return view;
}

/** Parses "#rrggbb". */
function parseColor(color: string): { readonly r: number; readonly g: number; readonly b: number } {
  const value = Number.parseInt(color.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
