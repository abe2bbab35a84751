import type { Theme } from '../platform.ts';
import type { View } from './view.ts';

export interface ThemeAndLanguage {
  readonly theme: Theme;
  readonly language: string | undefined;
}

/**
 * Lets a page have the app's theme and language, and a ground until it draws its own: a colour, "clear"
 * for what lies behind the page, or else the browser's.
 */
export function applyThemeAndLanguage(
  view: View,
  { theme, language }: ThemeAndLanguage,
  ground?: string,
): View {
  const { session } = view;
  if (ground !== undefined) {
    const color = ground === 'clear' ? { r: 0, g: 0, b: 0, a: 0 } : parseColor(ground);
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color });
  }
  const applyTheme = () =>
    session.tell('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value: theme.dark ? 'dark' : 'light' }],
    });
  applyTheme();
  // What pages are told of the person's languages decides nothing about their dates and numbers.
  if (language) session.tell('Emulation.setLocaleOverride', { locale: language });
  void session.ended.then(theme.onChanged(applyTheme));
  return view;
}

/** From "#rrggbb". */
function parseColor(color: string): { readonly r: number; readonly g: number; readonly b: number } {
  const value = Number.parseInt(color.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
