import { isPrimaryKeyShortcut, type PressedKey, shortcutKeyOf } from '../../menu/keys.ts';
import type { Shortcuts } from '../bridge-channel.ts';

/**
 * Reports the app's own shortcuts and hides them from the page. A key that is held down is reported
 * once.
 */
export function interceptShortcuts(
  { system, keys }: Shortcuts,
  report: (key: string) => void,
): void {
  const onKeyDown = (event: KeyboardEvent) => {
    const shortcut = keys.find((key) => isPrimaryKeyShortcut(event, system, key));
    if (shortcut === undefined || !event.isTrusted) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!event.repeat) report(shortcut);
  };
  addEventListener('keydown', onKeyDown, { capture: true });
}

export function pressedKey(event: KeyboardEvent): PressedKey {
  const { altKey: alt, ctrlKey: control, metaKey: meta, shiftKey: shift } = event;
  return { key: shortcutKeyOf(event), alt, control, meta, shift };
}
