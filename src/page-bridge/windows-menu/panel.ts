import type { PageChannel } from '../../common/page-channel.ts';
import { isFiniteNumber, isRecord } from '../../common/records.ts';
import { type DesktopMenuCommand, desktopMenuRequests } from '../../shell/page-api.ts';
import { createElement } from '../closed-shadow-tree.ts';
import type { MenuEntry } from './entries.ts';

/** The names of these buttons are English in both languages. */
const ZOOM_BUTTONS = [
  { command: 'zoom-out', text: '−', name: 'Zoom out' },
  { command: 'zoom-reset', text: '100%', name: 'Reset zoom' },
  { command: 'zoom-in', text: '+', name: 'Zoom in' },
] as const;

export interface MenuPanel {
  /** Shows the zoom factor from a response of the app. */
  showZoom(result: unknown): void;
  /** Disables these commands, and enables all others. */
  disable(commands: readonly DesktopMenuCommand[]): void;
}

/** Adds the entries to the menu. */
export function renderMenu(
  menu: HTMLElement,
  entries: readonly MenuEntry[],
  { channel, close }: { readonly channel: PageChannel; readonly close: () => void },
): MenuPanel {
  const items = new Map<DesktopMenuCommand, HTMLElement>();
  const zoomButtons = ZOOM_BUTTONS.map(({ command, text, name }) => {
    const button = createMenuItemButton({
      role: 'menuitem',
      textContent: text,
      title: name,
      ariaLabel: name,
    });
    button.addEventListener('click', async () => showZoom(await run(command)));
    return button;
  });

  function showZoom(result: unknown): void {
    const factor = readZoomFactor(result);
    const display = zoomButtons[1];
    if (factor !== undefined && display) display.textContent = formatZoomPercentage(factor);
  }

  async function run(command: DesktopMenuCommand): Promise<unknown> {
    try {
      return await channel.request(desktopMenuRequests.run, command);
    } catch (error) {
      console.error(`[desktop-menu] unable to execute ${command}`, error);
      return undefined;
    }
  }

  function render(entry: MenuEntry): HTMLElement {
    if (entry === 'separator') return createElement('hr');
    const label = createElement('span', { textContent: entry.label });
    if (entry.kind === 'section') return createElement('h2', { ariaHidden: 'true' }, label);
    if (entry.kind === 'zoom') {
      label.ariaHidden = 'true';
      const properties = { className: 'zoom', role: 'group', ariaLabel: entry.label };
      return createElement('div', properties, label, ...zoomButtons);
    }
    const { command, hint } = entry;
    // The accessible name does not include the shortcut.
    const item = createMenuItemButton({
      role: 'menuitem',
      className: `item ${command}`,
      ariaLabel: entry.label,
    });
    item.append(label, ...(hint ? [createElement('kbd', { textContent: hint })] : []));
    items.set(command, item);
    item.addEventListener('click', () => {
      if (item.ariaDisabled === 'true') return;
      close();
      void run(command);
    });
    return item;
  }

  // Screen readers accept no headings in a menu, but groups with a name.
  let parent = menu;
  for (const entry of entries) {
    if (entry === 'separator') parent = menu;
    else if (entry.kind === 'section') {
      parent = createElement('div', { role: 'group', ariaLabel: entry.label });
      menu.append(parent);
    }
    parent.append(render(entry));
  }
  return {
    showZoom,
    // Not `disabled`, because a disabled button loses the focus.
    disable(commands) {
      for (const [command, item] of items) item.ariaDisabled = String(commands.includes(command));
    },
  };
}

/** Creates a button that does not take the focus when it is clicked. */
export function createMenuItemButton(properties: Partial<HTMLButtonElement>): HTMLButtonElement {
  const button = createElement('button', { type: 'button', ...properties });
  button.addEventListener('mousedown', (event) => event.preventDefault());
  return button;
}

export function readZoomFactor(result: unknown): number | undefined {
  const factor = isRecord(result) ? result.zoomFactor : undefined;
  return isFiniteNumber(factor) && factor > 0 ? factor : undefined;
}

export function formatZoomPercentage(factor: number): string {
  return `${Math.round(factor * 100)}%`;
}
