import assert from 'node:assert/strict';
import { chmodSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { build } from '../../../../scripts/build.ts';
import { folderWith } from '../../../../tests/support/folder.ts';
import type { BrowserHostOptions } from '../browser-host.ts';
import { createTestBrowser, type TestBrowser } from '../test-browser.ts';
import { explainStartFailure } from './explain-start-failure.ts';

await build();

const NO_CONNECTION = 'DevTools remote debugging is disallowed by the system admin.';

test("tells why a browser did not start from the browser's own messages", () => {
  const explain = (exitCode: number | null, errorOutput: string) =>
    explainStartFailure({ exitCode, errorOutput, error: 'The browser is gone.' });
  const inUse = 'The profile appears to be in use by another Chromium process (3).';
  const noFile = 'libnss3.so: cannot open shared object file';
  const unrelated = 'Extension installation is blocked by policy.';
  assert.deepEqual(explain(0, ''), { failure: 'profile-in-use', reason: '' });
  assert.deepEqual(explain(21, inUse), { failure: 'profile-in-use', reason: inUse });
  assert.equal(explain(21, unrelated).failure, 'profile-in-use');
  assert.deepEqual(explain(127, noFile), { failure: 'failed', reason: noFile });
  assert.equal(explain(1, '[9:9:ERROR:x11.cc:2] Missing X server or $DISPLAY').failure, 'no-x11');
  assert.deepEqual(explain(null, `noise\n${NO_CONNECTION}\nnoise`), {
    failure: 'forbidden',
    reason: NO_CONNECTION,
  });

  const explainError = (error: string) =>
    explainStartFailure({ exitCode: 'running', errorOutput: 'noise', error });
  const noTools = 'Target.attachToTarget: Not allowed';
  assert.deepEqual(explainError(noTools), { failure: 'forbidden', reason: noTools });
  const late = 'It took too long.';
  assert.deepEqual(explainError(late), { failure: 'failed', reason: late });
});

test('tells at once that a policy forbids the connection, or that the browser is too old', async (t) => {
  const forbidden = createBrowser(t, [fakeBrowser(t, FORBIDDEN)]);
  await assert.rejects(forbidden.host.start(), /Ask your administrator.*disallowed/s);
  const old = createBrowser(t, [fakeBrowser(t, OLD)]);
  await assert.rejects(old.host.start(), /needs version 150 or later.*Chrome\/149/s);
});

test('gives advice if the start takes too long', async (t) => {
  const { host } = createBrowser(t, [fakeBrowser(t, '')]);
  const started = host.start();
  // The timeout of 90 seconds cancels the start in the same way.
  const stopped = host.stop();
  await assert.rejects(started, /Open Orvane AI again/);
  await stopped;
});

test('uses the next browser if the first one can never run the app', async (t) => {
  const real = process.env.ORVANE_BROWSER ?? 'chromium';
  const { host, logged, profileDirectory } = createBrowser(t, [fakeBrowser(t, OLD), real]);
  // The test's profile is prepared, and earlier versions of the app recorded no browser.
  rmSync(join(profileDirectory, 'orvane-browser'), { force: true });
  await host.start();
  await host.stop();
  assert.equal(logged.length, 1);
  // From now on, it is the first one.
  await host.start();
  assert.equal(logged.length, 1);

  // Another browser would delete the logins of a profile, so a crash is no reason to change it.
  const broken = fakeBrowser(t, 'process.exit(1);');
  writeFileSync(join(profileDirectory, 'orvane-browser'), broken);
  await host.stop();
  const next = createBrowser(t, [real, broken], { profileDirectory });
  await assert.rejects(next.host.start(), /update or reinstall the browser/);
});

test('quits if the user quits the browser of a Mac while it starts', async (t) => {
  const quit = Promise.withResolvers<void>();
  const script = `${RESPOND} respond('Chrome/156.0.0.0', () => process.exit(0));`;
  const { host } = createBrowser(t, [fakeBrowser(t, script)], {
    realSystem: 'darwin',
    quit: quit.resolve,
  });
  await assert.rejects(host.start());
  await quit.promise;
});

const FORBIDDEN = `console.error(${JSON.stringify(NO_CONNECTION)});`;
/** Defines a function that responds only to the question for the browser's version. */
const RESPOND = `
  const { createReadStream, writeSync } = require('node:fs');
  function respond(product, then = () => {}) {
    createReadStream('', { fd: 3 }).on('data', (text) => {
      for (const { id, method } of String(text).split('\\0').filter(Boolean).map(JSON.parse)) {
        if (method !== 'Browser.getVersion') continue;
        writeSync(4, JSON.stringify({ id, result: { product } }) + '\\0');
        then();
      }
    });
  }`;
const OLD = `${RESPOND} respond('Chrome/149.0.7000.1');`;

/** Returns the path of a program that runs the script, and then goes on running. */
function fakeBrowser(t: TestContext, script: string): string {
  const lines = [`#!${process.execPath}`, script, 'setTimeout(() => {}, 60_000);'];
  const path = join(folderWith(t, { browser: lines.join('\n') }), 'browser');
  chmodSync(path, 0o755);
  return path;
}

function createBrowser(
  t: TestContext,
  executables: readonly string[],
  options: Partial<BrowserHostOptions> = {},
): TestBrowser & { readonly logged: readonly string[] } {
  const logged: string[] = [];
  const browser = createTestBrowser({
    executables,
    log: (line) => void logged.push(line),
    ...options,
  });
  t.after(browser.end);
  return { ...browser, logged };
}
