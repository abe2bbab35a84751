import { isPrimaryKeyShortcut, type PressedKey } from '../../menu/keys.ts';
import type { Shortcuts } from '../bridge-channel.ts';

/** Keeps them from the page. One that is held down counts once. */
export function interceptShortcuts({ system, keys }: Shortcuts, tell: (key: string) => void): void {
  const take = (event: KeyboardEvent) => {
    const shortcut = keys.find((key) => isPrimaryKeyShortcut(event, system, key));
    if (shortcut === undefined || !event.isTrusted) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!event.repeat) tell(shortcut);
  };
  addEventListener('keydown', take, { capture: true });
}

export function pressedKey(event: KeyboardEvent): PressedKey {
  const { key, altKey: alt, ctrlKey: control, metaKey: meta, shiftKey: shift } = event;
  return { key, alt, control, meta, shift };
}
