import { blockUnownedRequests } from '../block-unowned-requests.ts';
import {
  type BrowserWindow,
  type BrowserWindowsOptions,
  createBrowserWindows,
} from '../browser-window.ts';
import { type Downloads, followDownloads } from '../downloads.ts';
import { closeForeignWindows } from '../foreign-windows.ts';
import type { AppLanguage } from '../language.ts';
import type { OuterEvent } from '../outer-channel.ts';
import { OUTER_ORIGIN, OUTER_PERMISSIONS } from '../outer-server.ts';
import { createServicePage } from '../service-page.ts';
import { followTargets } from '../targets.ts';
import type { View } from '../view.ts';
import type { BrowserProcess } from './browser-process.ts';
import type { BrowserSystem } from './browser-systems.ts';

/** Everything that exists from a start of the browser to its end. */
export interface BrowserRun {
  readonly process: BrowserProcess;
  readonly downloads: Downloads;
  /** Returns a hidden window for the caller alone. */
  takeWindow(): Promise<BrowserWindow>;
  /**
   * Returns the hidden window that the next `takeWindow` will return, for anything that needs some
   * window.
   */
  spareWindow(): Promise<BrowserWindow>;
  /** Runs a script in a page without a window. */
  readonly runScript: (expression: string) => Promise<unknown>;
  /** Returns any open view of the partition. */
  viewIn(partition: string): View | undefined;
}

/** Opens the first window in advance, and resolves when it is ready. */
export async function createBrowserRun(
  process: BrowserProcess,
  options: Omit<BrowserWindowsOptions, 'process' | 'targets'> & {
    readonly system: BrowserSystem;
    readonly language: AppLanguage;
    readonly onEvent: (event: OuterEvent) => void;
    /** Folder for downloads in progress. */
    readonly downloadsFolder: string;
    /** Called when the browser still runs but has lost a window. */
    readonly onBroken: () => void;
    /** Returns true if the app shows a page of this origin. */
    readonly isAppOrigin: (origin: string) => boolean;
    /** Called with the address of a window that the app has not opened. That window is closed. */
    readonly onForeignWindow: (address: string) => void;
  },
): Promise<BrowserRun> {
  const { browser } = process.connection;
  for (const name of OUTER_PERMISSIONS) {
    browser.tell('Browser.setPermission', {
      permission: { name },
      setting: 'granted',
      origin: OUTER_ORIGIN,
    });
  }
  const isForeignWindow = closeForeignWindows(browser, {
    isLaunching: () => browserWindows.isLaunching(),
    onForeignWindow: options.onForeignWindow,
  });
  const targets = followTargets(browser, options.system);
  blockUnownedRequests(browser, targets, { ...options, isForeignWindow });
  const browserWindows = createBrowserWindows({ ...options, process, targets });
  const open = async () => {
    const window = await browserWindows.open();
    // Without the outer page, there is no place for the window's own page.
    window.outerPage.on('Inspector.targetCrashed', options.onBroken);
    window.onEvent(options.onEvent);
    const showLanguage = () => {
      const { tag } = options.language;
      if (tag !== undefined) void window.call('setLanguage', tag).catch(() => {});
    };
    showLanguage();
    void window.outerPage.ended.then(options.language.onChanged(showLanguage));
    return window;
  };
  const first = await open();
  options.system.removeIcons().catch(() => {});
  options.onEvent({ type: 'system-theme', dark: first.systemDark() });
  options.onEvent({ type: 'work-areas', areas: await first.call('workAreas') });

  let spare: Promise<BrowserWindow> | undefined = Promise.resolve(first);
  return {
    process,
    downloads: followDownloads(browser, options.downloadsFolder),
    takeWindow() {
      const window = spare ?? open();
      spare = undefined;
      return window;
    },
    spareWindow() {
      spare ??= open();
      return spare;
    },
    runScript: createServicePage(process.connection).run,
    viewIn: browserWindows.viewIn,
  };
}
