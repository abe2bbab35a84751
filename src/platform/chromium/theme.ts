import { createSignal } from '../../common/signal.ts';
import type { Theme } from '../platform.ts';

/**
 * Creates the theme of the app's windows and pages, which follows the user's choice or the desktop.
 */
export function createTheme(onListenerError: (error: unknown) => void): {
  readonly theme: Theme;
  /** Call when a window reports the desktop's theme. */
  setSystemDark(dark: boolean): void;
} {
  const changed = createSignal<[]>(onListenerError);
  let source: 'system' | 'light' | 'dark' = 'system';
  let systemDark = false;
  const isDark = () => (source === 'system' ? systemDark : source === 'dark');

  function change(apply: () => void): void {
    const before = isDark();
    apply();
    if (isDark() !== before) changed.emit();
  }
  return {
    theme: Object.freeze({
      get dark() {
        return isDark();
      },
      setSource(value: typeof source) {
        change(() => {
          source = value;
        });
      },
      onChanged: changed.subscribe,
    }),
    setSystemDark(dark) {
      change(() => {
        systemDark = dark;
      });
    },
  };
}
