import { type Bilingual, fillIn, type Language } from '../../common/language.ts';
import type { DesktopMenuCommand } from '../../shell/page-api.ts';
import { menuCommandTexts } from '../../shell/texts.ts';

export type MenuEntry =
  | 'separator'
  | { readonly kind: 'section'; readonly label: string }
  | { readonly kind: 'zoom'; readonly label: string }
  | {
      readonly kind: 'command';
      readonly command: DesktopMenuCommand;
      readonly label: string;
      /** Shortcut for the same command. */
      readonly hint: string | undefined;
    };

const sectionTexts = {
  agent: { zh: '智能体', en: 'AGENT' },
  edit: { zh: '编辑', en: 'EDIT' },
  view: { zh: '视图', en: 'VIEW' },
  help: { zh: '帮助', en: 'HELP' },
} as const satisfies Readonly<Record<string, Bilingual>>;

const zoomText: Bilingual = { zh: '界面缩放', en: 'Interface scale' };

const HINTS: Partial<Readonly<Record<DesktopMenuCommand, string>>> = {
  'restart-harness': 'Ctrl+Shift+R',
  'check-for-updates': 'Ctrl+U',
  'toggle-settings': 'Ctrl+,',
  undo: 'Ctrl+Z',
  redo: 'Ctrl+Y',
  cut: 'Ctrl+X',
  copy: 'Ctrl+C',
  paste: 'Ctrl+V',
  'select-all': 'Ctrl+A',
  reload: 'Ctrl+R',
  'toggle-devtools': 'Ctrl+Shift+I',
  'toggle-fullscreen': 'F11',
};

/** Returns the entries of the menu in the window, which is the app's only menu on Windows. */
export function menuEntries(locale: Language, productName: string): readonly MenuEntry[] {
  const section = (name: keyof typeof sectionTexts): MenuEntry => ({
    kind: 'section',
    label: sectionTexts[name][locale],
  });
  const commands = (...names: readonly (keyof typeof menuCommandTexts)[]): readonly MenuEntry[] =>
    names.map((command) => ({
      kind: 'command',
      command,
      label: fillIn(menuCommandTexts[command][locale], { product: productName }),
      hint: HINTS[command],
    }));
  return [
    section('agent'),
    ...commands('restart-harness', 'show-harness-log', 'check-for-updates', 'toggle-settings'),
    ...commands('export-session'),
    'separator',
    ...commands('sign-out'),
    'separator',
    section('edit'),
    ...commands('undo', 'redo', 'cut', 'copy', 'paste', 'select-all'),
    'separator',
    section('view'),
    ...commands('reload', 'toggle-devtools'),
    { kind: 'zoom', label: zoomText[locale] },
    ...commands('toggle-fullscreen'),
    'separator',
    section('help'),
    ...commands('export-diagnostics', 'about', 'quit'),
  ];
}
