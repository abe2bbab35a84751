import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { endOrphanedBrowser, recordBrowserProcess } from './orphaned-browser.ts';

test('a browser that a killed app left on the profile is ended, and no other program', async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'orvane-profile-'));
  const start = async (directory: string) => {
    const args = ['-e', 'setTimeout(() => {}, 60_000)', '--', `--user-data-dir=${directory}`];
    const program = spawn(process.execPath, args, { detached: true, stdio: 'ignore' });
    t.after(() => program.kill('SIGKILL'));
    await once(program, 'spawn');
    recordBrowserProcess(profile, program.pid ?? 0);
    return program;
  };
  t.after(() => rmSync(profile, { recursive: true }));

  await endOrphanedBrowser(profile);
  const left = await start(profile);
  const ended = once(left, 'exit');
  await endOrphanedBrowser(profile, 100);
  assert.deepEqual(await ended, [null, 'SIGKILL']);

  const other = await start(`/elsewhere${profile}`);
  await endOrphanedBrowser(profile, 100);
  assert.equal(other.exitCode ?? other.signalCode, null);
});
