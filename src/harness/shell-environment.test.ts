import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { isRunning } from '../../tests/support/processes.ts';
import {
  captureEnvironment,
  parseEnvOutput,
  shellCapture,
  withoutUndecodableValues,
} from './shell-environment.ts';

const capture = (script: string, timeout = 5_000) =>
  captureEnvironment({ ...shellCapture('linux'), file: '/bin/sh', args: ['-c', script], timeout });

test("returns the shell's environment although a job of the profile keeps running", async () => {
  const environment = await capture('sleep 60 & A=1=2 B= JOB=$! exec env');
  process.kill(Number(environment.JOB));
  assert.equal(environment.A, '1=2');
  assert.equal(environment.B, '');
});

test('keeps multi-line values, and ignores what the profile prints', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'orvane-shell-'));
  const { HOME } = process.env;
  t.after(() => {
    process.env.HOME = HOME;
    rmSync(home, { recursive: true });
  });
  process.env.HOME = home;
  writeFileSync(join(home, '.profile'), `echo 'Welcome, a=b'; export LINES_OF_MINE='x() {\n y=1'`);
  const environment = await captureEnvironment(shellCapture('linux', { SHELL: '/bin/sh' }));
  assert.equal(environment.LINES_OF_MINE, 'x() {\n y=1');
  assert.equal(environment.HOME, home);
  assert.deepEqual(
    Object.keys(environment).filter((name) => /\s/.test(name)),
    [],
  );
  assert.deepEqual(shellCapture('linux').parse('A=1\nB=2=3\n'), { A: '1', B: '2=3' });
});

test('gives up a shell that fails, hangs or prints without end', async (t) => {
  await assert.rejects(capture('env; exit 3'), { message: 'The shell failed.' });
  await assert.rejects(capture('exec sh'), { message: 'The shell printed no search path.' });
  await assert.rejects(capture('yes'), { message: 'The shell printed too much.' });
  await assert.rejects(captureEnvironment({ ...shellCapture('linux'), file: '/missing/shell' }));

  const folder = mkdtempSync(join(tmpdir(), 'orvane-shell-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const hanging = `trap '' TERM HUP; echo $$ > '${folder}/id'; sleep 60; sleep 60`;
  await assert.rejects(capture(hanging, 500), { message: 'The shell took too long.' });
  const shell = Number(readFileSync(join(folder, 'id'), 'utf8'));
  while (isRunning(shell)) await delay(10);
});

test("replaces a value that the console has damaged by the app's own", () => {
  const captured = parseEnvOutput('TEMP=C:\\J\ufffdrg\r\n=C:=x\r\nA=\ufffd\r\nB=1', /\r?\n/);
  assert.deepEqual(withoutUndecodableValues(captured, { TEMP: 'C:\\Jörg', B: '2' }), {
    TEMP: 'C:\\Jörg',
    B: '1',
  });
});
