import { windowBackground } from '../../common/brand.ts';
import { describeError } from '../../common/errors.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import { reloadAfterCrash } from '../recovery/reload-budget.ts';
import { applyWindowChromeTheme } from './window-chrome.ts';
import { MIN_WINDOW_HEIGHT, MIN_WINDOW_WIDTH } from './window-state.ts';

/** Windows for popups of the agent's page. Their pages have no page bridge. */
export interface AgentPopupWindows {
  open(address: string): void;
  /** Call when the page that opened them is left. */
  closeAll(): void;
}

const NO_BRIDGE = { script: '', arguments: [], initialData: () => undefined };

export function createAgentPopupWindows(
  core: CoreServices,
  /** Sets the rules for windows with pages of the agent. */
  secure: (window: DesktopWindow) => void,
): AgentPopupWindows {
  const { platform } = core;
  const windows = new Set<DesktopWindow>();

  function open(address: string): void {
    const window = platform.createWindow({
      width: 1000,
      height: 720,
      position: undefined,
      minimumWidth: MIN_WINDOW_WIDTH,
      minimumHeight: MIN_WINDOW_HEIGHT,
      backgroundColor: windowBackground(platform.theme.dark),
      bridge: NO_BRIDGE,
    });
    windows.add(window);
    window.onClosed(() => windows.delete(window));
    secure(window);
    // These pages cannot report their theme.
    const followTheme = () => applyWindowChromeTheme(window, undefined, platform.theme.dark);
    window.onClosed(platform.theme.onChanged(followTheme));
    // A crashed page would leave an empty window. The page that opened it is still there.
    reloadAfterCrash(window.page, window.close);
    window.page.load(address).then(window.show, (error) => {
      core.log(`[desktop] a window of the agent's page did not load: ${describeError(error)}`);
      window.close();
    });
  }

  return Object.freeze({
    open,
    closeAll() {
      for (const window of windows) window.close();
      windows.clear();
    },
  });
}
