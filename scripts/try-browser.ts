// Checks whether the app can run on the browser that the command line names, by starting it
// headless. Keeps the new profile for tests, because the first start with an empty profile takes
// seconds.
import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describeError } from '../src/common/errors.ts';
import { createBrowserHost } from '../src/platform/chromium/index.ts';
import { getRunInfo } from '../src/platform/desktop/run-info.ts';
import { PREPARED_PROFILE } from './browser-profile.ts';
import { build } from './build.ts';

const root = dirname(import.meta.dirname);
const resources = join(root, 'build');
const cache = join(root, '.cache');
const [, , executable = ''] = process.argv;
const TIMEOUT_MS = 60_000;

await build();
mkdirSync(cache, { recursive: true });
const profileDirectory = mkdtempSync(`${PREPARED_PROFILE}-`);
const browser = createBrowserHost({
  executables: [executable],
  partitionsDirectory: join(profileDirectory, 'Partitions'),
  profileDirectory,
  keychain: 'default',
  headless: true,
  extraArguments: ['--password-store=basic', '--use-mock-keychain'],
  graphicsLevel: () => 'default',
  realSystem: getRunInfo().system,
  presentedSystem: 'linux',
  name: 'Orvane AI Dev',
  iconPath: join(resources, 'app-icon.png'),
  ownPagesDirectory: resources,
  quit() {},
  openElsewhere() {},
  log: console.error,
});
process.once('exit', () => {
  rmSync(profileDirectory, { recursive: true, force: true, maxRetries: 3 });
});
// An unsuitable browser may never respond.
setTimeout(() => process.exit(1), TIMEOUT_MS).unref();
try {
  await browser.start();
  await browser.stop();
  rmSync(PREPARED_PROFILE, { recursive: true, force: true });
  renameSync(profileDirectory, PREPARED_PROFILE);
} catch (error) {
  console.error(`${executable} cannot run the app: ${describeError(error)}`);
  // The host's open connections would keep this process running.
  process.exit(1);
}
