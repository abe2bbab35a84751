import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { freePort, serveForTest } from '../../peers/common/listen.ts';
import { isRunning, processesOf } from '../../tests/support/processes.ts';
import { until } from '../../tests/support/until.ts';
import { createHarnessLog } from './log.ts';
import { waitUntilReady } from './readiness.ts';
import { HarnessRuntime, type HarnessRuntimeOptions } from './runtime.ts';
import type { HarnessPhase, HarnessSnapshot } from './snapshot.ts';
import { PLUGIN_FAILURE_PREFIX } from './wire.ts';

const NODE_ENTRY = join(import.meta.dirname, 'node-entry.ts');

/** Start of every harness program in these tests. */
const PROGRAM = `
  import { createServer } from 'node:http';
  const port = Number(process.argv[process.argv.indexOf('--port') + 1]);
  const serve = (handler) => createServer(handler).listen(port, '127.0.0.1');
  const announce = () => console.log('ravk web: http://127.0.0.1:' + port + '/?token=launch-token-1');
  const ignoreTerminate = () => process.on('SIGTERM', () => {});
`;
const HEALTHY = `serve((request, response) => response.end('ok')); announce();`;

/** Creates a runtime that starts the given program as its harness, and records what it reports. */
async function runtimeOf(
  t: TestContext,
  program: string,
  options: Partial<HarnessRuntimeOptions> = {},
) {
  const home = mkdtempSync(join(tmpdir(), 'orvane-harness-'));
  const setProgram = (text: string) => writeFileSync(join(home, 'harness.mjs'), PROGRAM + text);
  setProgram(program);
  const patch = join(home, 'patch.yml');
  writeFileSync(patch, '[]');
  const logPath = join(home, 'logs', 'harness.log');
  const processIds: number[] = [];
  const snapshots: HarnessSnapshot[] = [];
  const runtime = new HarnessRuntime({
    ravkEntryPath: join(home, 'harness.mjs'),
    hostExecutablePath: process.execPath,
    nodeEntryPath: NODE_ENTRY,
    ravkPatchPath: patch,
    ravkHome: home,
    log: createHarnessLog(logPath, false),
    preferredPort: await freePort(),
    services: () => ({}),
    shellEnvironment: async () => process.env,
    mayStart: () => true,
    launchProcess: (executable, args, spawnOptions) => {
      const child = spawn(executable, args, spawnOptions);
      if (child.pid) processIds.push(child.pid);
      return child;
    },
    onChanged: (snapshot) => snapshots.push(snapshot),
    terminateTimeoutMs: 300,
    ...options,
  });
  t.after(async () => {
    await runtime.stop();
    rmSync(home, { recursive: true });
  });
  return {
    runtime,
    home,
    processIds,
    setProgram,
    start: () => runtime.start(home),
    phases: () => snapshots.map(({ phase }) => phase),
    until: (phase: HarnessPhase) =>
      until(`phase ${phase}`, () => runtime.snapshot().phase === phase),
    logFile: async () => {
      await runtime.flushLog();
      return readFileSync(logPath, 'utf8');
    },
  };
}

test('is ready once the harness has printed its address and responds without a server error', async (t) => {
  const taken = await serveForTest(t, () => {});
  const preferredPort = Number(new URL(taken.origin).port);
  const program = `
    const statuses = [];
    let launched = false;
    serve((request, response) => {
      if (request.url === '/statuses') return response.end(JSON.stringify(statuses));
      const faults = statuses.filter((status) => status === 503).length;
      statuses.push(launched ? (faults < 2 ? 503 : 404) : 200);
      response.writeHead(statuses.at(-1)).end();
      if (statuses.length === 2) {
        process.stderr.write('ravk web: http://127.0.0.1:1/?token=launch-');
        setTimeout(() => {
          launched = true;
          process.stderr.write('token-1\\r\\nsee /launch-token-1/files with bridge-secret\\n');
        }, 50);
      }
    });
  `;
  const harness = await runtimeOf(t, program, {
    preferredPort,
    services: () => ({ connectorsBridge: { port: 1, token: 'bridge-secret' } }),
  });
  harness.runtime.beginLaunch('web profile');
  await harness.start();

  const { phase, url, authToken } = harness.runtime.snapshot();
  assert.equal(phase, 'ready');
  assert.equal(authToken, 'launch-token-1');
  const statuses: unknown = await (await fetch(`${url}/statuses`)).json();
  assert.ok(Array.isArray(statuses));
  assert.deepEqual([...new Set(statuses)], [200, 503, 404]);
  assert.equal(statuses.at(-2), 503, 'the first healthy response is enough');

  const log = await harness.logFile();
  assert.match(log, /^\n\[.{24}\] \+[ \d]{5}ms \[desktop\] launch requested \(web profile\)\n/);
  assert.match(log, new RegExp(`:${preferredPort} is unavailable; using a temporary port`));
  assert.match(log, /\[stderr\] see \/\[REDACTED\]\/files with \[REDACTED\]/);
  assert.doesNotMatch(log, /launch-token-1|bridge-secret/);
});

test('starts the harness although another program takes its port at the last moment', async (t) => {
  const take = async (port: number) => {
    const server = createServer().listen(port, '127.0.0.1');
    t.after(() => server.close());
    await once(server, 'listening');
  };
  const preferredPort = await freePort();
  const early = await runtimeOf(t, HEALTHY, {
    preferredPort,
    async shellEnvironment() {
      await take(preferredPort);
      return process.env;
    },
  });
  await early.start();
  assert.deepEqual(early.phases(), ['idle', 'starting', 'ready']);
  assert.equal(early.processIds.length, 1);

  const latePort = await freePort();
  let starts = 0;
  const late = await runtimeOf(t, HEALTHY, {
    preferredPort: latePort,
    launchProcess(executable, args, options) {
      starts += 1;
      if (starts === 1) void take(latePort);
      return spawn(executable, args, options);
    },
  });
  await late.start();
  assert.deepEqual(late.phases(), ['idle', 'starting', 'ready']);
  assert.equal(starts, 2);
});

test('does not count the time that the computer sleeps towards the startup timeout', async (t) => {
  const now = performance.now.bind(performance);
  let slept = 0;
  t.mock.method(performance, 'now', () => now() + slept);
  const { origin } = await serveForTest(t, (_request, response) => {
    response.writeHead(slept === 0 ? 503 : 200).end();
    slept = 60 * 60_000;
  });
  const timeouts = { startupTimeoutMs: 45_000, launchedTimeoutMs: 30_000 };
  const { signal } = new AbortController();
  assert.ok(await waitUntilReady({ url: origin, launched: () => true, signal, ...timeouts }));
});

test('reads a long report of failed plugins completely, but logs only a part', async (t) => {
  const harness = await runtimeOf(
    t,
    `
      const failure = { phase: 'apply', entryId: 'p', module: '', chain: [], message: 'x'.repeat(990) };
      const report = { version: 1, failures: Array(100).fill(failure) };
      console.error(${JSON.stringify(PLUGIN_FAILURE_PREFIX)} + JSON.stringify(report));
      ${HEALTHY}
    `,
  );
  await harness.start();
  const { pluginFailures, logs } = harness.runtime.snapshot();
  assert.equal(pluginFailures.length, 100);
  const logged = logs.find((line) => line.includes(PLUGIN_FAILURE_PREFIX));
  assert.match(logged ?? '', /x… \(\d{6} characters\)$/);
});

test('reports why a harness could not start', async (t) => {
  const cases: readonly {
    program?: string;
    options?: Partial<HarnessRuntimeOptions>;
    message: RegExp;
    reason: string | undefined;
  }[] = [
    {
      options: { ravkPatchPath: '/missing/patch.yml' },
      message: /^Desktop patch was not found: \/missing\/patch.yml$/,
      reason: undefined,
    },
    {
      options: {
        launchProcess: () => {
          throw new Error('no more processes');
        },
      },
      message: /^Harness could not start: no more processes$/,
      reason: 'harness-exit',
    },
    {
      options: { hostExecutablePath: tmpdir() },
      message: /^Harness could not start: spawn .* EACCES$/,
      reason: 'harness-exit',
    },
    {
      program: `throw new Error('no profile');`,
      message: /^Harness could not start\.\nno profile$/,
      reason: 'harness-exit',
    },
    {
      program: `setTimeout(() => { throw new TypeError('boom'); });`,
      message: /^Harness stopped unexpectedly \(exit code 1 \(0x00000001\)\)\.\nTypeError: boom$/,
      reason: 'harness-exit',
    },
    {
      program: `serve((request, response) => response.end('ok'));`,
      options: { startupTimeoutMs: 600 },
      message: /^Harness did not become ready within 1 seconds\.$/,
      reason: 'startup-timeout',
    },
  ];
  await Promise.all(
    cases.map(async ({ program = HEALTHY, options, message, reason }) => {
      const harness = await runtimeOf(t, program, options);
      await harness.start();
      const snapshot = harness.runtime.snapshot();
      assert.match(snapshot.message, message);
      assert.equal(snapshot.phase, 'failed');
      assert.equal(snapshot.failureReason, reason);
      await until('the process to end', () => !harness.processIds.some(isRunning));
    }),
  );
});

test('starts the harness although its working folder was deleted', async (t) => {
  const harness = await runtimeOf(t, HEALTHY);
  await harness.runtime.start(join(harness.home, 'launch-root'));
  assert.equal(harness.runtime.snapshot().phase, 'ready');
});

test('kills a failed harness that does not exit before it starts the next one', async (t) => {
  const harness = await runtimeOf(
    t,
    `ignoreTerminate(); serve(() => {}); console.error('RAVK entry failed: boom');`,
  );
  await harness.start();
  assert.equal(harness.runtime.snapshot().message, 'Harness could not start.\nboom');
  assert.ok(isRunning(harness.processIds[0]));

  harness.setProgram(HEALTHY);
  await harness.start();
  assert.ok(!isRunning(harness.processIds[0]));
  assert.deepEqual(harness.phases(), ['idle', 'starting', 'failed', 'starting', 'ready']);
});

test('reports the crash of a ready harness, even after a stop', async (t) => {
  const harness = await runtimeOf(t, HEALTHY);
  await harness.start();
  const { url } = harness.runtime.snapshot();
  process.kill(harness.processIds[0] ?? 0, 'SIGKILL');
  await harness.until('failed');
  await harness.runtime.stop();
  const snapshot = harness.runtime.snapshot();
  assert.equal(snapshot.message, 'Harness stopped unexpectedly (signal SIGKILL).');
  assert.equal(snapshot.url, url);
  assert.deepEqual(harness.phases(), ['idle', 'starting', 'ready', 'failed']);
});

test('leaves no harness running after a stop', async (t) => {
  await t.test('if the harness ignores SIGTERM', async (t) => {
    const harness = await runtimeOf(t, `ignoreTerminate(); ${HEALTHY}`);
    await harness.start();
    const first = harness.runtime.stop();
    await harness.runtime.stop();
    assert.ok(!isRunning(harness.processIds[0]), 'a second stop waits as well');
    await first;
    assert.deepEqual(harness.phases().slice(2), ['ready', 'stopping', 'idle']);
    assert.match(await harness.logFile(), /exited \(signal SIGKILL\)\n$/);
  });

  await t.test('if one was about to start', async (t) => {
    const harness = await runtimeOf(t, HEALTHY, { shellEnvironment: () => new Promise(() => {}) });
    const start = harness.start();
    await harness.until('starting');
    await harness.runtime.stop();
    await start;
    assert.deepEqual(harness.processIds, []);
    assert.equal(harness.runtime.snapshot().phase, 'idle');
  });

  await t.test('if the app is quitting', async (t) => {
    const harness = await runtimeOf(t, HEALTHY, { mayStart: () => false });
    await harness.start();
    assert.deepEqual(harness.processIds, []);
    assert.equal(harness.runtime.snapshot().phase, 'idle');
  });
});

test('ignores a startup timeout after a stop', async (t) => {
  const signals: unknown[] = [];
  const harness = await runtimeOf(t, '', {
    startupTimeoutMs: 50,
    launchProcess: () => {
      const child = spawn('sleep', ['60']);
      const kill = child.kill.bind(child);
      child.kill = (signal) => signals.push(signal) > 1 && kill(signal);
      return child;
    },
  });
  const start = harness.start();
  await until('the first signal', () => signals.length > 0);
  await harness.runtime.stop();
  await start;
  assert.deepEqual(signals, ['SIGTERM', 'SIGKILL']);
  assert.deepEqual(harness.phases(), ['idle', 'starting', 'idle']);
});

/** Only on Linux can a test see which processes a program has started. */
const linuxOnly = { skip: process.platform !== 'linux' };

/** Starts a harness that ignores SIGTERM and has started programs of its own. */
async function busyHarness(t: TestContext, options: Partial<HarnessRuntimeOptions> = {}) {
  const harness = await runtimeOf(
    t,
    `
      import { spawn } from 'node:child_process';
      console.log('started', spawn('sh', ['-c', 'sleep 61 & wait'], { detached: true }).pid);
      ignoreTerminate();
      ${HEALTHY}
    `,
    options,
  );
  await harness.start();
  const programs = () =>
    processesOf(harness.home).filter(({ commandLine }) => commandLine.includes('sleep 61'));
  await until('the programs of the harness', () => programs().length === 2);
  return { ...harness, programs };
}

test('kills the programs that a killed harness has started', linuxOnly, async (t) => {
  const { runtime, programs } = await busyHarness(t);
  await runtime.stop();
  await until('the programs to end', () => programs().length === 0);
});

test(
  'ends a harness that a killed app has left behind, but no other process',
  linuxOnly,
  async (t) => {
    const preferredPort = await freePort();
    const left = await busyHarness(t, { preferredPort });
    const record = join(left.home, '.desktop-harness-process.json');
    await until('the note of it', () => existsSync(record));

    const nextRuntime = () => runtimeOf(t, HEALTHY, { preferredPort, ravkHome: left.home });
    const next = await nextRuntime();
    await next.runtime.stop();
    await until('the programs to end', () => left.programs().length === 0);
    await next.start();
    assert.equal(next.runtime.snapshot().url, `http://127.0.0.1:${preferredPort}`);
    await next.runtime.stop();

    // Another process has got its id.
    const stranger = spawn('sleep', ['60']);
    t.after(() => stranger.kill());
    const { started } = JSON.parse(readFileSync(record, 'utf8'));
    writeFileSync(record, JSON.stringify({ id: stranger.pid, started }));
    await (await nextRuntime()).start();
    assert.equal(stranger.exitCode ?? stranger.signalCode, null);
  },
);

test('exits when the app is gone, or is killed with everything that it has started', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-harness-'));
  t.after(() => rmSync(folder, { recursive: true }));
  async function leave(text: string): Promise<unknown> {
    const program = join(folder, `${text.length}.mjs`);
    writeFileSync(program, `${text}; console.log('up'); setInterval(() => {}, 1000);`);
    const harness = spawn(process.execPath, [NODE_ENTRY, program], {
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    await once(harness.stdout, 'data');
    harness.stdin.end();
    return (await once(harness, 'exit'))[1];
  }
  const stubborn = `
    import { spawn } from 'node:child_process';
    spawn('sleep', ['62'], { env: { FOLDER: '${folder}' } });
    process.on('SIGTERM', () => {});
  `;
  assert.deepEqual(await Promise.all([leave(''), leave(stubborn)]), ['SIGTERM', 'SIGKILL']);
  await until('its program to end', () => processesOf(folder).length === 0);
});
