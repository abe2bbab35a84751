import { createSignal } from '../../common/signal.ts';
import type { Theme } from '../platform.ts';

/** The theme of our windows and pages: the person's choice, or the desktop's. */
export function createTheme(onListenerError: (error: unknown) => void): {
  readonly theme: Theme;
  /** What the desktop has, from every window that hears of it. */
  learnSystem(dark: boolean): void;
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
    learnSystem(dark) {
      change(() => {
        systemDark = dark;
      });
    },
  };
}
