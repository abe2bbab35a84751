import type {
  DesktopWindow,
  EditAction,
  KeyEquivalent,
  StandardCommand,
  SystemName,
} from '../platform.ts';

interface StandardDefinition {
  readonly label: string;
  readonly key?: KeyEquivalent | undefined;
  /** Undefined for commands that only the system's own menu bar can run. */
  readonly run?: (window: DesktopWindow) => unknown;
}

/** Returns the standard commands with the labels and shortcuts that the system uses. */
export function standardCommands(
  system: SystemName,
  { name, quit }: { readonly name: string; readonly quit: () => void },
): Readonly<Record<StandardCommand, StandardDefinition>> {
  const mac = system === 'darwin';
  const press = (key: string, ...others: KeyEquivalent['modifiers']): KeyEquivalent => ({
    key,
    modifiers: ['primary', ...others],
  });
  const edit =
    (action: EditAction) =>
    ({ page }: DesktopWindow) =>
      page.edit(action);
  return {
    undo: { label: 'Undo', key: press('Z'), run: edit('undo') },
    redo: { label: 'Redo', key: mac ? press('Z', 'shift') : press('Y'), run: edit('redo') },
    cut: { label: 'Cut', key: press('X'), run: edit('cut') },
    copy: { label: 'Copy', key: press('C'), run: edit('copy') },
    paste: { label: 'Paste', key: press('V'), run: edit('paste') },
    selectAll: { label: 'Select All', key: press('A'), run: edit('selectAll') },
    reload: { label: 'Reload', key: press('R'), run: ({ page }) => page.reload() },
    toggleDevTools: {
      label: 'Toggle Developer Tools',
      key: press('I', mac ? 'alt' : 'shift'),
      run: ({ page }) => page.toggleDevTools(),
    },
    resetZoom: { label: 'Actual Size', key: press('0'), run: ({ page }) => page.zoom('reset') },
    zoomIn: { label: 'Zoom In', key: press('+'), run: ({ page }) => page.zoom('in') },
    zoomOut: { label: 'Zoom Out', key: press('-'), run: ({ page }) => page.zoom('out') },
    togglefullscreen: {
      label: 'Toggle Full Screen',
      key: mac ? press('F', 'control') : { key: 'F11', modifiers: [] },
      run: (window) => window.setFullScreen(!window.fullScreen),
    },
    minimize: { label: 'Minimize', key: press('M'), run: (window) => window.minimize() },
    close: { label: 'Close Window', key: press('W'), run: (window) => window.close() },
    hide: { label: `Hide ${name}`, key: press('H'), run: (window) => window.hide() },
    hideOthers: { label: 'Hide Others', key: press('H', 'alt') },
    unhide: { label: 'Show All' },
    quit: {
      label: system === 'win32' ? 'Exit' : mac ? `Quit ${name}` : 'Quit',
      key: system === 'win32' ? undefined : press('Q'),
      run: quit,
    },
  };
}
