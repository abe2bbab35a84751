import { mkdtempSync, rmSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { openServer } from '../../../peers/common/listen.ts';
import { copyPreparedProfile } from '../../../scripts/browser-profile.ts';
import { eventually } from '../../../tests/support/until.ts';
import { getRunInfo } from '../desktop/run-info.ts';
import type { DesktopWindow, WindowOptions } from '../platform.ts';
import { type BrowserHost, type BrowserHostOptions, createBrowserHost } from './browser-host.ts';

const ROOT = dirname(dirname(dirname(import.meta.dirname)));

export interface TestBrowser {
  readonly host: BrowserHost;
  readonly profileDirectory: string;
  readonly partitionsDirectory: string;
  readonly ownPagesDirectory: string;
  open(options?: Partial<WindowOptions>): DesktopWindow;
  /** Opens a window that is closed after the test. */
  openFor(test: TestContext, options?: Partial<WindowOptions>): DesktopWindow;
  end(): Promise<void>;
}

/**
 * Creates a browser for one test file. It is not started yet. In pages, the global `app` is the
 * bridge's host.
 */
export function createTestBrowser(options: Partial<BrowserHostOptions> = {}): TestBrowser {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-browser-'));
  const profileDirectory = join(folder, 'profile');
  copyPreparedProfile(profileDirectory);
  const partitionsDirectory = join(folder, 'Partitions');
  const ownPagesDirectory = join(ROOT, 'build');
  const host = createBrowserHost({
    executables: [process.env.ORVANE_BROWSER ?? 'chromium'],
    profileDirectory,
    partitionsDirectory,
    keychain: 'default',
    headless: true,
    extraArguments: [
      '--remote-debugging-port=0',
      '--password-store=basic',
      '--use-mock-keychain',
      '--use-fake-device-for-media-stream',
    ],
    graphicsLevel: () => 'default',
    realSystem: getRunInfo().system,
    presentedSystem: 'win32',
    name: 'Orvane AI Test',
    iconPath: join(ownPagesDirectory, 'app-icon.png'),
    ownPagesDirectory,
    quit() {},
    openElsewhere() {},
    log: () => {},
    ...options,
  });
  const open = (windowOptions?: Partial<WindowOptions>) =>
    host.createWindow({
      width: 1000,
      height: 700,
      position: { x: 50, y: 40 },
      minimumWidth: 600,
      minimumHeight: 400,
      backgroundColor: '#f8f8f6',
      bridge: { script: 'globalThis.app = host', arguments: [], initialData: () => undefined },
      ...windowOptions,
    });
  return {
    host,
    profileDirectory,
    partitionsDirectory,
    ownPagesDirectory,
    open,
    openFor(test, windowOptions) {
      const window = open(windowOptions);
      test.after(async () => {
        window.close();
        await eventually(() => window.destroyed);
      });
      return window;
    },
    async end() {
      await host.stop();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export interface Site {
  readonly origin: string;
  /** Paths of all requests, in their order. */
  readonly requests: string[];
  close(): void;
}

/** Serves a web site on a free port. By default, each path is a page that shows its own path. */
export async function openSite(
  respond: (path: string, response: ServerResponse) => boolean = () => false,
): Promise<Site> {
  const requests: string[] = [];
  const { origin, close } = await openServer((request, response) => {
    const path = request.url ?? '';
    if (path === '/favicon.ico') {
      response.writeHead(404).end();
      return;
    }
    requests.push(path);
    response.setHeader('content-type', 'text/html');
    if (!respond(path, response)) response.end(`<title>${path}</title><h1>${path}</h1>`);
  });
  return { origin, requests, close };
}
