import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { getRunInfo } from '../../desktop/run-info.ts';
import { browserSystems } from './browser-systems.ts';
import { endOtherBrowsers, findBrowsers, recordBrowserProcess } from './other-browsers.ts';

const system = browserSystems[getRunInfo().system];

test('ends browsers that a killed app or a desktop icon left on the profile, and no other program', async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'orvane-profile-'));
  const start = async (directory: string) => {
    const args = ['-e', 'setTimeout(() => {}, 60_000)', '--', `--user-data-dir=${directory}`];
    const program = spawn(process.execPath, args, { detached: true, stdio: 'ignore' });
    t.after(() => program.kill('SIGKILL'));
    await once(program, 'spawn');
    return program;
  };
  t.after(() => rmSync(profile, { recursive: true }));

  await endOtherBrowsers(profile, system);
  const orphaned = await start(profile);
  recordBrowserProcess(profile, orphaned.pid ?? 0);
  const foreign = await start(profile);
  symlinkSync(`${hostname()}-${foreign.pid}`, join(profile, 'SingletonLock'));
  const ended = [orphaned, foreign].map((program) => once(program, 'exit'));
  await endOtherBrowsers(profile, system, 100);
  assert.deepEqual(await Promise.all(ended), [
    [null, 'SIGKILL'],
    [null, 'SIGTERM'],
  ]);

  const other = await start(`/elsewhere${profile}`);
  recordBrowserProcess(profile, other.pid ?? 0);
  await endOtherBrowsers(profile, system, 100);
  assert.equal(other.exitCode ?? other.signalCode, null);
});

test('finds the browser on the profile in the list of all Windows processes', () => {
  const profile = String.raw`C:\Users\Mei Lin\AppData\Roaming\desk\browser`;
  const list = [
    '4 ',
    String.raw`120 "C:\chrome.exe" --profile-directory=Default --user-data-dir="${profile}"`,
    String.raw`121 "C:\chrome.exe" --type=renderer "--user-data-dir=${profile}"`,
    String.raw`130 "C:\chrome.exe" "--user-data-dir=${profile}" --no-first-run`,
    String.raw`140 "C:\chrome.exe"`,
    String.raw`150 "C:\chrome.exe" "--user-data-dir=${profile}-old"`,
  ];
  assert.deepEqual(findBrowsers(list.join('\r\n'), profile), [120, 130]);
});
