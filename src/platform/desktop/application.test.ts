import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { createInterface } from 'node:readline';
import { type TestContext, test } from 'node:test';
import { until } from '../../../tests/support/until.ts';
import { recordSwap } from '../updater/swap.ts';

/** An app without a window. Prints one word per line for each event. */
const PROGRAM = `
import { createPlatform } from ${JSON.stringify(join(import.meta.dirname, '..', 'index.ts'))};
const { application } = createPlatform();
application.setUserDataDirectory(application.path('appData'));
if (process.argv.at(-1) === 'patient') {
  const { wait } = Atomics;
  Atomics.wait = (...values) => {
    console.log('waits');
    return wait(...values);
  };
}
application.onSecondInstance((commandLine) => {
  const told = commandLine.at(-1);
  console.log('told ' + told);
  if (told === 'update') application.quitForUpdate();
  if (told === 'start-again') application.relaunch();
  if (told === 'start-again' || told === 'end') application.exit(0);
});
if (application.requestSingleInstanceLock()) {
  let requests = 0;
  application.onQuitRequested(() => { throw new Error('a listener that fails'); });
  application.onQuitRequested((event) => {
    requests += 1;
    if (requests === 1) event.preventDefault();
    console.log('asked');
  });
  console.log('first');
  setInterval(() => {}, 1000);
} else {
  console.log('second');
  application.exit(0);
}`;

interface App {
  readonly child: ChildProcess;
  /** Returns the next line that the app prints. */
  next(): Promise<string | undefined>;
}

/** Creates a folder, and a function that starts apps which share it. */
function createStarter(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-application-'));
  const children: ChildProcess[] = [];
  t.after(async () => {
    for (const child of children) if (child.kill('SIGKILL')) await once(child, 'exit');
    rmSync(folder, { recursive: true });
  });

  function start(name = 'app'): App {
    const child = spawn(process.execPath, ['--input-type=module', '--eval', PROGRAM, name], {
      env: { ...process.env, ORVANE_APP_DATA: folder },
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    children.push(child);
    const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
    return { child, next: async () => (await lines.next()).value };
  }
  return { folder, start };
}

test('keeps one of many simultaneous starts, which is notified of the others', async (t) => {
  const { start } = createStarter(t);
  const names = ['a', 'b', 'c', 'd', 'e', 'f'];
  const apps = names.map((name) => start(name));
  const firstLines = await Promise.all(apps.map(({ next }) => next()));
  assert.deepEqual(firstLines.toSorted(), ['first', ...Array(5).fill('second')]);

  const winner = firstLines.indexOf('first');
  const received = [];
  for (let count = 1; count < names.length; count += 1) received.push(await apps[winner]?.next());
  const others = names.filter((_name, index) => index !== winner);
  assert.deepEqual(
    received.toSorted(),
    others.map((name) => `told ${name}`),
  );
});

test('starts after another instance was killed or has begun to quit', async (t) => {
  const { start } = createStarter(t);
  const killed = start();
  assert.equal(await killed.next(), 'first');
  killed.child.kill('SIGKILL');

  const leaving = start();
  assert.equal(await leaving.next(), 'first');
  leaving.child.kill('SIGTERM');
  assert.equal(await leaving.next(), 'asked');
  const next = start().next();
  leaving.child.kill('SIGTERM');
  assert.equal(await next, 'first');
});

test('does not let an old version start while the app quits for an update', async (t) => {
  const { start } = createStarter(t);
  const leaving = start();
  assert.equal(await leaving.next(), 'first');
  start('update');
  assert.equal(await leaving.next(), 'told update');
  assert.equal(await leaving.next(), 'asked');
  start('impatient');
  assert.equal(await leaving.next(), 'told impatient');
});

test('waits for a running update and restarts', async (t) => {
  const { folder, start } = createStarter(t);
  const swap = spawn('sleep', ['60']);
  t.after(() => swap.kill());
  const caches = join(folder, `${basename(folder)}-updater`);
  mkdirSync(caches);
  recordSwap(caches, Number(swap.pid), '99.0.0');
  const early = start('patient');
  assert.equal(await early.next(), 'waits');
  assert.equal(existsSync(join(folder, 'instance.json')), false);
  swap.kill();
  let line = await early.next();
  while (line === 'waits') line = await early.next();
  assert.equal(line, 'second');
  await until('the next process', () => existsSync(join(folder, 'instance.json')));
  assert.equal(await start('end').next(), 'second');
  await until('its end', () => !existsSync(join(folder, 'instance.json')));
});

test('treats every signal as a quit request, which can be prevented', async (t) => {
  const { folder, start } = createStarter(t);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    const app = start();
    assert.equal(await app.next(), 'first');
    app.child.kill(signal);
    assert.equal(await app.next(), 'asked');
    const ended = once(app.child, 'exit');
    app.child.kill(signal);
    assert.equal(await app.next(), 'asked');
    assert.deepEqual(await ended, [0, null]);
    assert.equal(existsSync(join(folder, 'instance.json')), false);
  }
});

test('can take the lock again after a relaunch', async (t) => {
  const { folder, start } = createStarter(t);
  const app = start();
  assert.equal(await app.next(), 'first');
  const ended = once(app.child, 'exit');
  assert.equal(await start('start-again').next(), 'second');
  await ended;

  const note = join(folder, 'instance.json');
  await until('the next process', () => existsSync(note));
  assert.equal(await start('end').next(), 'second');
  await until('its end', () => !existsSync(note));
});
