import { blockUnownedRequests } from './block-unowned-requests.ts';
import type { BrowserProcess } from './browser-process.ts';
import {
  type BrowserWindow,
  type BrowserWindowsOptions,
  createBrowserWindows,
} from './browser-window.ts';
import { type Downloads, followDownloads } from './downloads.ts';
import type { OuterEvent } from './outer-channel.ts';
import { OUTER_ORIGIN, OUTER_PERMISSIONS } from './outer-server.ts';
import { createServicePage } from './service-page.ts';
import { followTargets } from './targets.ts';
import type { View } from './view.ts';

/** What exists between a start of the browser and its end. */
export interface BrowserRun {
  readonly process: BrowserProcess;
  readonly downloads: Downloads;
  /** A window for whoever needs one, still hidden. */
  takeWindow(): Promise<BrowserWindow>;
  /** One that is there anyway and waits to be taken. */
  spareWindow(): Promise<BrowserWindow>;
  /** Runs a script where no window is needed. */
  readonly runScript: (expression: string) => Promise<unknown>;
  /** Any view that shows a page of that partition. */
  viewIn(partition: string): View | undefined;
}

/** Settles when the first window stands, which is opened ahead. */
export async function beginRun(
  process: BrowserProcess,
  options: Pick<BrowserWindowsOptions, 'outerScript' | 'outerOptions' | 'partitionFolders'> & {
    readonly onEvent: (event: OuterEvent) => void;
    /** For files that are still being loaded. */
    readonly downloadsFolder: string;
    /** The browser runs, and is of no use any more. */
    readonly onBroken: () => void;
    /** Whether a page of the app is from there. */
    readonly isAppOrigin: (origin: string) => boolean;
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
  const targets = followTargets(browser);
  blockUnownedRequests(browser, targets, options.isAppOrigin);
  const browserWindows = createBrowserWindows({ ...options, process, targets });
  const open = async () => {
    const window = await browserWindows.open();
    // The page of a window without its outer page has nowhere to be.
    window.outerPage.on('Inspector.targetCrashed', options.onBroken);
    window.onEvent(options.onEvent);
    return window;
  };
  const first = await open();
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
