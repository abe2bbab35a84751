import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { DesktopWindow, WindowOptions } from '../platform.ts';
import { type BrowserHost, type BrowserHostOptions, createBrowserHost } from './browser-host.ts';

const ROOT = dirname(dirname(dirname(import.meta.dirname)));
/** Left by the set-up step. Without it the first start takes a little longer. */
const PREPARED_PROFILE = join(ROOT, '.cache', 'browser-profile');

export interface TestBrowser {
  readonly host: BrowserHost;
  readonly profileDirectory: string;
  readonly ownPagesDirectory: string;
  open(options?: Partial<WindowOptions>): DesktopWindow;
  /** One that is gone when the test is over. */
  openFor(test: TestContext): DesktopWindow;
  end(): Promise<void>;
}

/** A browser of a test's own, not started yet. A page's script "app" is its bridge host. */
export function createTestBrowser(options: Partial<BrowserHostOptions> = {}): TestBrowser {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-browser-'));
  const profileDirectory = join(folder, 'profile');
  if (existsSync(PREPARED_PROFILE)) cpSync(PREPARED_PROFILE, profileDirectory, { recursive: true });
  const ownPagesDirectory = join(ROOT, 'build');
  const host = createBrowserHost({
    executable: process.env.ORVANE_BROWSER ?? 'chromium',
    profileDirectory,
    headless: true,
    extraArguments: [
      '--remote-debugging-port=0',
      '--password-store=basic',
      '--use-mock-keychain',
      '--use-fake-device-for-media-stream',
    ],
    presentedSystem: 'win32',
    name: 'Orvane AI Test',
    iconPath: join(ownPagesDirectory, 'app-icon.png'),
    ownPagesDirectory,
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
    ownPagesDirectory,
    open,
    openFor(test) {
      const window = open();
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
  /** The paths that were asked for, in their order. */
  readonly requests: string[];
  close(): void;
}

/** A web site on a free port; without an answer of its own every path is a page that names itself. */
export async function openSite(
  answer: (path: string, response: ServerResponse) => boolean = () => false,
): Promise<Site> {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    if (path === '/favicon.ico') {
      response.writeHead(404).end();
      return;
    }
    requests.push(path);
    response.setHeader('content-type', 'text/html');
    if (!answer(path, response)) response.end(`<title>${path}</title><h1>${path}</h1>`);
  });
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve);
  });
  const address = server.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  return {
    origin: `http://127.0.0.1:${port}`,
    requests,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** Waits until it holds. */
export async function eventually(holds: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + 10_000;
  while (!(await holds())) {
    if (Date.now() > end) throw new Error(`It never came to hold: ${holds}`);
    await sleep(10);
  }
}
