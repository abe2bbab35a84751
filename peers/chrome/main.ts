// Starts a Chrome with a new profile and an unpacked extension, in place of the user's own Chrome.
//   npx node peers/chrome/main.ts EXTENSION_FOLDER HOSTS_FOLDER
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { createSimulatedUser, type SimulatedUser } from '../simulated-user/simulated-user.ts';

export interface Chrome {
  /** Returns the user at the tab whose address contains this text. They see only the active tab. */
  at(address: string): SimulatedUser;
  /** Opens the address in a new, active tab. */
  opens(address: string): Promise<void>;
  /** Restarts Chrome with the same profile. */
  restart(): Promise<void>;
  stop(): Promise<void>;
}

export interface ChromeOptions {
  /** The folder of the unpacked extension. */
  readonly extension: string;
  /** The folders of other extensions that the user has. */
  readonly otherExtensions?: readonly string[];
  /** The folder in which native messaging hosts are registered. */
  readonly nativeHosts: string;
  readonly browserArguments?: readonly string[];
  readonly headless?: boolean;
}

const START_MS = 60_000;

export async function launchChrome(options: ChromeOptions): Promise<Chrome> {
  const profile = mkdtempSync(join(tmpdir(), 'orvane-chrome-'));
  // Without developer mode, an unpacked extension that reloads itself stays disabled.
  const preferences = { extensions: { ui: { developer_mode: true } } };
  mkdirSync(join(profile, 'Default'));
  writeFileSync(join(profile, 'Default', 'Preferences'), JSON.stringify(preferences));
  // Chrome also looks in its profile, so the computer's own folder stays untouched.
  symlinkSync(options.nativeHosts, join(profile, 'NativeMessagingHosts'));
  let browser = await open(profile, options);

  return Object.freeze<Chrome>({
    at: (address) => createSimulatedUser(profile, address, 'page'),
    async opens(address) {
      const [port] = readFileSync(portFile(profile), 'utf8').split('\n');
      await fetch(`http://127.0.0.1:${port}/json/new?${address}`, { method: 'PUT' });
    },
    async restart() {
      await close(browser);
      browser = await open(profile, options);
    },
    async stop() {
      await close(browser);
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  });
}

const portFile = (profile: string) => join(profile, 'DevToolsActivePort');

async function open(profile: string, options: ChromeOptions): Promise<ChildProcess> {
  const { extension, otherExtensions = [], headless = true, browserArguments = [] } = options;
  rmSync(portFile(profile), { force: true });
  const browser = spawn(
    process.env.ORVANE_BROWSER ?? 'chromium',
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-port=0',
      // Google Chrome only accepts extensions through this pipe.
      '--remote-debugging-pipe',
      '--enable-unsafe-extension-debugging',
      '--no-first-run',
      '--no-default-browser-check',
      '--password-store=basic',
      '--use-mock-keychain',
      '--window-size=1100,760',
      ...(headless ? ['--headless=new'] : []),
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...browserArguments,
      'about:blank',
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  );
  // Ends the wait for a Chrome that never responds.
  const limit = setTimeout(() => browser.kill(), START_MS);
  try {
    await loadExtensions(browser, [extension, ...otherExtensions]);
  } catch (error) {
    browser.kill();
    throw error;
  } finally {
    clearTimeout(limit);
  }
  while (!existsSync(portFile(profile))) {
    if (browser.exitCode !== null || browser.signalCode !== null)
      throw new Error('Chrome did not start.');
    await sleep(50);
  }
  return browser;
}

/** Rejects if Chrome refuses an extension, or ends. */
async function loadExtensions(browser: ChildProcess, paths: readonly string[]): Promise<void> {
  const [input, output] = browser.stdio.slice(3) as unknown as [Writable, Readable];
  for (const [id, path] of paths.entries()) {
    input.write(`${JSON.stringify({ id, method: 'Extensions.loadUnpacked', params: { path } })}\0`);
  }
  let unread = '';
  let loaded = 0;
  for await (const text of output.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
    const messages = `${unread}${text}`.split('\0');
    unread = messages.pop() ?? '';
    for (const message of messages) {
      const { error } = JSON.parse(message);
      if (error) throw new Error(`Chrome refused an extension: ${error.message}`);
      loaded += 1;
    }
    if (loaded < paths.length) continue;
    // Chrome would wait if nobody read the pipe.
    output.resume();
    return;
  }
  throw new Error('Chrome did not start.');
}

async function close(browser: ChildProcess): Promise<void> {
  if (browser.exitCode !== null || browser.signalCode !== null) return;
  const ended = once(browser, 'exit');
  browser.kill();
  await ended;
}

if (import.meta.main) {
  const [, , extension = '', nativeHosts = ''] = process.argv;
  const chrome = await launchChrome({ extension, nativeHosts, headless: false });
  process.once('SIGINT', () => void chrome.stop());
}
