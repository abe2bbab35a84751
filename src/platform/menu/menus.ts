import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { DesktopWindow, KeyEquivalent, Menu, MenuItem, SystemName } from '../platform.ts';
import { describeKeyEquivalent, isKeyEquivalent, type PressedKey } from './keys.ts';
import { standardCommands } from './standard-commands.ts';

/** One visible line of a menu. */
export type MenuRow =
  | { readonly type: 'separator' }
  | { readonly type: 'title'; readonly text: string }
  | {
      readonly type: 'item';
      readonly text: string;
      /** Text of the keyboard shortcut, or "". */
      readonly key: string;
      readonly enabled: boolean;
    };

/** The visible content of an open menu. */
export interface OpenMenu {
  readonly rows: readonly MenuRow[];
  choose(row: number, window: DesktopWindow): void;
}

/** The application menu and context menus. */
export interface Menus {
  setApplicationMenu(menus: readonly Menu[]): void;
  /** Returns all menus of the application as one list. */
  applicationMenu(): OpenMenu;
  contextMenu(items: readonly MenuItem[]): OpenMenu;
  /** Runs the enabled menu item that has this keyboard shortcut. */
  press(key: PressedKey, window: DesktopWindow): void;
}

interface Entry {
  /** Returns the item's current look. */
  readonly row: () => MenuRow;
  readonly key?: KeyEquivalent | undefined;
  readonly run?: (window: DesktopWindow) => unknown;
}

const SEPARATOR: Entry = { row: () => ({ type: 'separator' }) };

export function createMenus(options: {
  readonly system: SystemName;
  /** Name of the application. */
  readonly name: string;
  readonly quit: () => void;
  readonly log: Log;
}): Menus {
  const { system, name, quit, log } = options;
  let application: readonly Entry[] = [];

  function entriesOf(items: readonly MenuItem[]): readonly Entry[] {
    const standard = standardCommands(system, { name, quit });
    const entries = items.flatMap((item): readonly Entry[] => {
      if (item === 'separator') return [SEPARATOR];
      const { label, key, run } =
        'standard' in item
          ? { ...standard[item.standard], ...(item.label !== undefined && { label: item.label }) }
          : { key: undefined, ...item };
      // The item would do nothing.
      if (!run) return [];
      const isEnabled = () =>
        'standard' in item ? item.enabled !== false : (item.enabled?.() ?? true);
      const hint = key ? describeKeyEquivalent(key, system) : '';
      const row = () => ({ type: 'item', text: label, key: hint, enabled: isEnabled() }) as const;
      return [{ row, key, run }];
    });
    // Removes separators that follow each other because the items between them are missing.
    return entries.filter(
      (entry, index) => entry !== SEPARATOR || entries[index + 1] !== SEPARATOR,
    );
  }

  function run(entry: Entry | undefined, window: DesktopWindow): void {
    Promise.resolve(window)
      .then(entry?.run)
      .catch((error) => log(`[platform] a menu command failed: ${describeError(error)}`));
  }

  function open(entries: readonly Entry[]): OpenMenu {
    return {
      rows: entries.map(({ row }) => row()),
      choose: (row, window) => run(entries[row], window),
    };
  }

  return {
    setApplicationMenu(menus) {
      application = menus.flatMap(({ label, items }) => [
        { row: () => ({ type: 'title', text: label }) },
        ...entriesOf(items),
      ]);
    },
    applicationMenu: () => open(application),
    contextMenu: (items) => open(entriesOf(items)),
    press(pressed, window) {
      const entry = application.find(({ key }) => key && isKeyEquivalent(key, pressed, system));
      const row = entry?.row();
      if (row?.type === 'item' && row.enabled) run(entry, window);
    },
  };
}
