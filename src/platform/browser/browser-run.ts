import type { BrowserProcess } from './browser-process.ts';
import type { ShellEvent } from './shell-channel.ts';
import { SHELL_ORIGIN, SHELL_PERMISSIONS } from './shell-server.ts';
import { createShellWindows, type ShellWindow, type ShellWindowsOptions } from './shell-window.ts';
import { refuseStrays } from './strays.ts';
import { followTargets } from './targets.ts';
import type { View } from './view.ts';

/** What exists between a start of the browser and its end. */
export interface BrowserRun {
  readonly process: BrowserProcess;
  /** A window for whoever needs one, still hidden. */
  takeWindow(): Promise<ShellWindow>;
  /** One that is there anyway and waits to be taken. */
  spareWindow(): Promise<ShellWindow>;
  /** Any view that shows a page of that partition. */
  viewIn(partition: string): View | undefined;
}

/** Settles when the first window stands, which is opened ahead. */
export async function beginRun(
  process: BrowserProcess,
  options: Pick<ShellWindowsOptions, 'shellScript' | 'name' | 'titleBar'> & {
    readonly onEvent: (event: ShellEvent) => void;
    /** Whether a page of the app is from there. */
    readonly isAppOrigin: (origin: string) => boolean;
  },
): Promise<BrowserRun> {
  const { browser } = process.connection;
  for (const name of SHELL_PERMISSIONS) {
    browser.tell('Browser.setPermission', {
      permission: { name },
      setting: 'granted',
      origin: SHELL_ORIGIN,
    });
  }
  const targets = followTargets(browser);
  refuseStrays(browser, targets, options.isAppOrigin);
  const shellWindows = createShellWindows({ ...options, process, targets });
  const open = async () => {
    const window = await shellWindows.open();
    // The page of a window without its shell has nowhere to be.
    window.shell.on('Inspector.targetCrashed', () => void process.stop());
    window.onEvent(options.onEvent);
    return window;
  };
  const first = await open();
  options.onEvent({ type: 'system-theme', dark: first.systemDark() });
  options.onEvent({ type: 'work-areas', areas: await first.call('workAreas') });

  let spare: Promise<ShellWindow> | undefined = Promise.resolve(first);
  return {
    process,
    takeWindow() {
      const window = spare ?? open();
      spare = undefined;
      return window;
    },
    spareWindow() {
      spare ??= open();
      return spare;
    },
    viewIn: shellWindows.viewIn,
  };
}
