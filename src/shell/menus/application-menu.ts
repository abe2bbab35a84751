import { type Bilingual, fillIn, type Language } from '../../common/language.ts';
import type {
  KeyEquivalent,
  Menu,
  MenuItem,
  StandardCommand,
  SystemName,
} from '../../platform/index.ts';
import type { DesktopMenuCommand } from '../page-api.ts';
import { menuCommandTexts } from '../texts.ts';
import type { AppCommand } from './commands.ts';
import { menuLabel, menuTitles } from './texts.ts';

/** Returns the menus of the menu bar, from left to right. */
export function applicationMenus({
  locale,
  system,
  productName,
  unavailable,
  run,
}: {
  readonly locale: Language;
  readonly system: SystemName;
  readonly productName: string;
  readonly unavailable: () => readonly DesktopMenuCommand[];
  readonly run: (command: AppCommand) => void;
}): readonly Menu[] {
  const command = (name: AppCommand, key?: KeyEquivalent): MenuItem => ({
    label: fillIn(menuCommandTexts[name][locale], { product: productName }),
    ...(key && { key }),
    enabled: () => !unavailable().includes(name),
    run: () => run(name),
  });
  const menu = (title: Bilingual, ...items: readonly (StandardCommand | MenuItem)[]): Menu => ({
    label: title[locale],
    items: items.map((item) =>
      typeof item === 'string' && item !== 'separator'
        ? { standard: item, label: menuLabel(item, locale, productName) }
        : item,
    ),
  });

  const about = command('about');
  const checkForUpdates = command('check-for-updates', shortcut('U'));
  const settings = command('toggle-settings', shortcut(','));
  const agent = [
    command('restart-harness', shortcut('R', 'shift')),
    command('show-harness-log'),
  ] as const;
  const others = [
    menu(menuTitles.edit, 'undo', 'redo', 'separator', 'cut', 'copy', 'paste', 'selectAll'),
    menu(
      menuTitles.view,
      'reload',
      'toggleDevTools',
      'separator',
      'resetZoom',
      'zoomIn',
      'zoomOut',
      'separator',
      'togglefullscreen',
    ),
    menu(menuTitles.window, 'minimize', 'close'),
  ];
  const help = command('export-diagnostics');

  if (system === 'darwin') {
    return [
      menu(
        { zh: productName, en: productName },
        about,
        checkForUpdates,
        'separator',
        settings,
        'separator',
        'hide',
        'hideOthers',
        'unhide',
        'separator',
        'quit',
      ),
      menu(menuTitles.agent, ...agent, 'separator', command('sign-out')),
      ...others,
      menu(menuTitles.help, help),
    ];
  }
  // On Windows, the menu in the window has these two entries.
  const linux = system === 'linux';
  return [
    menu(
      menuTitles.agent,
      ...agent,
      ...(linux ? [command('export-session')] : []),
      'separator',
      command('sign-out'),
      'separator',
      checkForUpdates,
      settings,
      'separator',
      'quit',
    ),
    ...others,
    menu(menuTitles.help, help, ...(linux ? [about] : [])),
  ];
}

/** Returns a shortcut with the system's command key. */
function shortcut(key: string, ...others: KeyEquivalent['modifiers']): KeyEquivalent {
  return { key, modifiers: ['primary', ...others] };
}
