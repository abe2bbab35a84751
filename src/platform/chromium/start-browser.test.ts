import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { build } from '../../../scripts/build.ts';
import { explainStartFailure } from './start-browser.ts';
import { createTestBrowser } from './test-browser.ts';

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
  await build();
  const forbidden = createFakeBrowser(t, `console.error(${JSON.stringify(NO_CONNECTION)});`);
  await assert.rejects(forbidden.host.start(), /Ask your administrator.*disallowed/s);
  const old = createFakeBrowser(
    t,
    `require('node:fs').createReadStream('', { fd: 3 }).on('data', (text) => {
      for (const { id, method } of String(text).split('\\0').filter(Boolean).map(JSON.parse)) {
        const result = method === 'Browser.getVersion' && { product: 'Chrome/149.0.7000.1' };
        if (result) require('node:fs').writeSync(4, JSON.stringify({ id, result }) + '\\0');
      }
    });`,
  );
  await assert.rejects(old.host.start(), /needs version 150 or later.*has version 149/s);
});

/** Creates a browser that runs the script, and goes on running. */
function createFakeBrowser(t: TestContext, script: string) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-fake-browser-'));
  const executable = join(folder, 'browser');
  const lines = [`#!${process.execPath}`, script, 'setTimeout(() => {}, 60_000);'];
  writeFileSync(executable, lines.join('\n'), { mode: 0o755 });
  const browser = createTestBrowser({ executable });
  t.after(async () => {
    await browser.end();
    rmSync(folder, { recursive: true });
  });
  return browser;
}
