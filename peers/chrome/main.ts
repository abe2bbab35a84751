// A person's own Chrome, with a profile of its own and an extension in it.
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
import { setTimeout as sleep } from 'node:timers/promises';
import { createSimulatedUser, type SimulatedUser } from '../simulated-user/simulated-user.ts';

export interface Chrome {
  /** The person at the tab whose address has this part. What lies behind another they do not see. */
  at(address: string): SimulatedUser;
  /** A new tab, before all others. */
  opens(address: string): Promise<void>;
  /** It has the same profile when it starts again. */
  restart(): Promise<void>;
  stop(): Promise<void>;
}

export interface ChromeOptions {
  /** The unpacked extension. */
  readonly extension: string;
  /** Where the programs are registered that extensions may start. */
  readonly nativeHosts: string;
  readonly browserArguments?: readonly string[];
  readonly headless?: boolean;
}

const START_MS = 60_000;

export async function launchChrome(options: ChromeOptions): Promise<Chrome> {
  const profile = mkdtempSync(join(tmpdir(), 'orvane-chrome-'));
  // An unpacked extension that reloads itself stays off without it.
  const preferences = { extensions: { ui: { developer_mode: true } } };
  mkdirSync(join(profile, 'Default'));
  writeFileSync(join(profile, 'Default', 'Preferences'), JSON.stringify(preferences));
  // The browser also looks there, so that nothing of the computer's is touched.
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
  const { extension, headless = true, browserArguments = [] } = options;
  rmSync(portFile(profile), { force: true });
  const browser = spawn(
    process.env.ORVANE_BROWSER ?? 'chromium',
    [
      `--user-data-dir=${profile}`,
      `--load-extension=${extension}`,
      '--remote-debugging-port=0',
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
    { stdio: 'ignore' },
  );
  const end = Date.now() + START_MS;
  while (!existsSync(portFile(profile))) {
    if (browser.exitCode !== null || Date.now() > end) throw new Error('Chrome did not start.');
    await sleep(50);
  }
  return browser;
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
