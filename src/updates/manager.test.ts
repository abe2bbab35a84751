import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { resolveUpdateEndpoints } from '../common/environment.ts';
import type { SystemName, Updater } from '../platform/index.ts';
import { createUpdateManager, type UpdateManagerOptions } from './manager.ts';
import type { UpdateStatus } from './page-api.ts';
import { createScriptedUpdater, releaseOf, type ScriptedDownload } from './test-updater.ts';

/** Content of the file that an installation attempt leaves for the next start. */
const RECORD = '{\n  "version": "1.4.0",\n  "code": "{code}"\n}\n';

/** Starts the manager for version 1.3.0, with a download site and a mocked clock. */
function startManager(
  t: TestContext,
  { system = 'darwin', ...overrides }: { system?: SystemName } & Partial<UpdateManagerOptions> = {},
) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  const folder = mkdtempSync(join(tmpdir(), 'orvane-updates-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const recordPath = overrides.recordPath ?? join(folder, 'update-install-interrupted.json');
  const scripted = createScriptedUpdater(join(folder, 'cache'));
  const site = { version: '1.4.0', paused: false, answer: async () => {} };
  const shown: string[] = [];
  const done: string[] = [];
  const lines: string[] = [];
  let taken = 0;

  const manager = createUpdateManager({
    source: resolveUpdateEndpoints('https://download.test'),
    system,
    currentVersion: '1.3.0',
    updater: scripted.updater,
    recordPath,
    async request() {
      done.push('policy');
      await site.answer();
      const { version, paused } = site;
      return Response.json({ mac: { version, paused }, win: { version, paused } });
    },
    publish(status) {
      shown.push(describe(status));
      return 1;
    },
    prepare: async () => void done.push('prepare'),
    relaunch: () => void done.push('relaunch'),
    onQuitRequested: () => () => {},
    showRecovery: () => void done.push('recovery'),
    log: (line) => void lines.push(line),
    ...overrides,
  });

  /** Returns the next download after it has started. */
  async function download(): Promise<ScriptedDownload> {
    taken += 1;
    return until(() => scripted.downloads[taken - 1]);
  }
  /** Downloads a version in the background. */
  async function makeReady(version: string): Promise<void> {
    site.version = version;
    await manager.checkForUpdates();
    (await download()).succeed();
    await until(() => manager.status().phase === 'downloaded');
    shown.length = 0;
    done.length = 0;
  }
  return { manager, scripted, site, shown, done, lines, recordPath, folder, download, makeReady };
}

/** Waits for event-loop turns instead of time, because the clock is mocked. */
async function until<Value>(ask: () => Value | undefined | false): Promise<Value> {
  for (let turns = 0; turns < 100_000; turns += 1) {
    const value = ask();
    if (value !== undefined && value !== false) return value;
    await turn();
  }
  throw new Error(`Never: ${ask}`);
}

function describe(status: UpdateStatus): string {
  const facts = [
    'availableVersion' in status && status.availableVersion,
    'code' in status && status.code,
    'stalled' in status && 'stalled',
    'dismissed' in status && status.dismissed && 'dismissed',
    status.manual && 'watched',
  ];
  return [status.phase, ...facts.filter(Boolean)].join(' ');
}

test('downloads in the background, and shows the progress to a user who checks meanwhile', async (t) => {
  const { manager, scripted, shown, download } = startManager(t);
  assert.equal(describe(await manager.checkForUpdates()), 'downloading 1.4.0');
  const { directory, progress, succeed } = await download();
  assert.equal(directory, join(scripted.updater.cacheDirectory, 'versions', '1.4.0', 'pending'));
  t.mock.timers.tick(10_000);
  assert.equal(describe(await manager.checkForUpdates(true)), 'downloading 1.4.0 stalled watched');
  progress({ percent: 50, transferred: 500, bytesPerSecond: 100 });
  succeed();
  await until(() => manager.status().phase === 'downloaded');
  assert.deepEqual(shown, [
    'checking',
    'available 1.4.0',
    'downloading 1.4.0',
    'downloading 1.4.0 stalled',
    'downloading 1.4.0 stalled watched',
    'downloading 1.4.0 watched',
    'downloaded 1.4.0 watched',
  ]);
  assert.equal(describe(await manager.checkForUpdates(true)), 'downloaded 1.4.0 watched');
  assert.equal(describe(manager.dismissDownloadedUpdate('1.5.0')), 'downloaded 1.4.0 watched');
  assert.equal(
    describe(manager.dismissDownloadedUpdate('1.4.0')),
    'downloaded 1.4.0 dismissed watched',
  );
});

test('reports a failed check or download only to a user who asked for it', async (t) => {
  const { manager, site, download, shown } = startManager(t);
  const failing = async () => {
    throw new Error('offline');
  };
  site.answer = failing;
  assert.equal(describe(await manager.checkForUpdates()), 'idle');
  assert.equal(describe(await manager.checkForUpdates(true)), 'error check-failed watched');
  // An open dialog must not claim later that everything is fine.
  assert.equal(describe(await manager.checkForUpdates()), 'error check-failed');

  site.answer = async () => {};
  site.paused = true;
  await manager.checkForUpdates();
  site.paused = false;
  for (const [manual, outcome] of [
    [false, 'idle'],
    [true, 'error download-failed watched'],
  ] as const) {
    await manager.checkForUpdates(manual);
    (await download()).fail(new Error('broken'));
    await until(() => shown.at(-1) === outcome);
  }
});

test('ends a check that hangs, so that the next one can run', async (t) => {
  const { manager, scripted, download } = startManager(t);
  let asked = false;
  scripted.replace({
    check() {
      asked = true;
      return new Promise(() => {});
    },
  });
  const hanging = manager.checkForUpdates(true);
  await until(() => asked);
  t.mock.timers.tick(30_000);
  assert.equal(describe(await hanging), 'error check-failed watched');

  scripted.replace({ check: async (feedUrl) => releaseOf(feedUrl) });
  await manager.checkForUpdates(true);
  const { signal, progress } = await download();
  t.mock.timers.tick(179_000);
  progress({ percent: 1, transferred: 10, bytesPerSecond: 1 });
  t.mock.timers.tick(179_000);
  assert.equal(signal.aborted, false);
  t.mock.timers.tick(1000);
  assert.equal(signal.aborted, true);
  await until(() => describe(manager.status()) === 'error download-failed watched');
});

test('keeps a downloaded version until a later one is ready or it is withdrawn', async (t) => {
  const ready = 'downloaded 1.4.0';
  const cases: readonly {
    readonly what: string;
    readonly offer: { readonly version?: string; readonly paused?: boolean };
    readonly answer?: () => Promise<void>;
    readonly feed?: string;
    /** Outcome of the later version's download, if it starts. */
    readonly later?: 'succeed' | 'fail';
    /** All statuses that pages receive after the check has started. */
    readonly shown: readonly string[];
    readonly ends?: string;
  }[] = [
    { what: 'it is still offered', offer: {}, shown: [] },
    {
      what: 'the policy does not come',
      offer: {},
      answer: () => Promise.reject(new Error('offline')),
      shown: [],
    },
    {
      what: 'a later one comes',
      offer: { version: '1.5.0' },
      later: 'succeed',
      shown: ['downloaded 1.5.0'],
      ends: 'downloaded 1.5.0',
    },
    {
      what: 'a later one breaks off',
      offer: { version: '1.5.0' },
      later: 'fail',
      shown: [ready],
    },
    {
      what: 'the later feed holds another version',
      offer: { version: '1.5.0' },
      feed: 'https://download.test/v1.6.0/',
      shown: [ready],
    },
    { what: 'updates are paused', offer: { paused: true }, shown: ['idle'], ends: 'idle' },
    {
      what: 'an earlier one is offered in its place',
      offer: { version: '1.3.5' },
      later: 'succeed',
      shown: ['idle', 'checking', 'available 1.3.5', 'downloading 1.3.5', 'downloaded 1.3.5'],
      ends: 'downloaded 1.3.5',
    },
  ];
  for (const { what, offer, answer, feed, later, shown, ends = ready } of cases) {
    await t.test(what, async (t) => {
      const app = startManager(t);
      await app.makeReady('1.4.0');
      Object.assign(app.site, offer, answer && { answer });
      if (feed) app.scripted.replace({ check: async () => releaseOf(feed) });
      await app.manager.checkForUpdates();
      if (later === 'succeed') (await app.download()).succeed();
      if (later === 'fail') (await app.download()).fail(new Error('broken'));
      await until(() => app.shown.length >= shown.length);
      assert.deepEqual(app.shown, shown);
      assert.equal(describe(app.manager.status()), ends);
      const pending = join(app.scripted.updater.cacheDirectory, 'versions', '1.4.0', 'pending');
      assert.equal(existsSync(pending), !shown.includes('idle'));
      // The user can still check for updates and install the ready version.
      await app.manager.installDownloadedUpdate();
      const version = /downloaded (.*)/.exec(ends)?.[1];
      assert.deepEqual(app.scripted.installs, version ? [version] : []);
    });
  }
});

test('cancels checks and other downloads when an installation starts', async (t) => {
  const { manager, scripted, site, download, makeReady, lines } = startManager(t);
  await makeReady('1.4.0');
  site.version = '1.5.0';
  await manager.checkForUpdates();
  const later = await download();
  await manager.installDownloadedUpdate();
  assert.equal(later.signal.aborted, true);
  assert.deepEqual(scripted.installs, ['1.4.0']);
  later.succeed();
  assert.equal(describe(await manager.checkForUpdates(true)), 'downloaded 1.4.0');
  assert.match(lines.join('\n'), /1\.4\.0 stays ready: 「重启更新」 installs it/);
});

test('does not delete files of a running installation after a check', async (t) => {
  const { manager, scripted, site, makeReady } = startManager(t);
  await makeReady('1.4.0');
  let answer = () => {};
  site.answer = () => new Promise((resolve) => (answer = resolve));
  site.paused = true;
  const check = manager.checkForUpdates();
  scripted.replace({ stage: () => Promise.reject(new Error('changed')) });
  await manager.installDownloadedUpdate();
  answer();
  assert.equal(describe(await check), 'error install-failed watched');
  assert.ok(existsSync(join(scripted.updater.cacheDirectory, 'versions', '1.4.0', 'pending')));
});

test('stops nothing if the installation is refused', async (t) => {
  const broken = () => Promise.reject(new Error('broken'));
  const cases: readonly {
    readonly what: string;
    readonly system?: SystemName;
    readonly updater?: Partial<Updater>;
    readonly recordPath?: string;
    readonly code: string;
    readonly done?: readonly string[];
  }[] = [
    {
      what: 'the app cannot be replaced',
      updater: { appBundle: '/nowhere/Orvane AI.app' },
      code: 'install-not-writable',
    },
    {
      what: 'an installer runs',
      system: 'win32',
      updater: { installerRunning: async () => true },
      code: 'install-busy',
      done: ['recovery'],
    },
    {
      what: 'nobody knows whether one runs',
      system: 'win32',
      updater: { installerRunning: broken },
      code: 'install-failed',
      done: ['recovery'],
    },
    { what: 'the file was changed', updater: { stage: broken }, code: 'install-failed' },
    {
      what: 'the attempt cannot be recorded',
      recordPath: '/nowhere/record.json',
      code: 'install-failed',
    },
  ];
  for (const { what, system = 'darwin', updater, recordPath, code, done = [] } of cases) {
    await t.test(what, async (t) => {
      const app = startManager(t, { system, ...(recordPath && { recordPath }) });
      await app.makeReady('1.4.0');
      if (updater) app.scripted.replace(updater);
      await app.manager.installDownloadedUpdate();
      assert.equal(describe(app.manager.status()), `error ${code} watched`);
      assert.deepEqual(app.done, done);
      assert.deepEqual(app.scripted.installs, []);
      assert.equal(existsSync(app.recordPath), false);
      assert.match(app.lines.join('\n'), /nothing was stopped/);
    });
  }
});

test('lets the user quit during the preparation, without a later failure message', async (t) => {
  let quit = () => {};
  const app = startManager(t, {
    onQuitRequested(listener) {
      quit = listener;
      return () => {};
    },
  });
  await app.makeReady('1.4.0');
  const staging = Promise.withResolvers<AbortSignal>();
  app.scripted.replace({
    stage(_update, signal) {
      staging.resolve(signal);
      return new Promise(() => {});
    },
  });
  const install = app.manager.installDownloadedUpdate();
  const signal = await staging.promise;
  quit();
  await install;
  assert.equal(signal.aborted, true);
  assert.deepEqual([...app.done, ...app.shown], []);
  assert.equal(existsSync(app.recordPath), false);
});

test('restarts the app after a failed installation, and shows the reason', async (t) => {
  const broken = () => Promise.reject(new Error('broken'));
  for (const { what, prepare, quitAndInstall = async () => {}, code } of [
    { what: 'the harness does not stop', prepare: broken, code: 'install-failed' },
    { what: 'the installer does not start', quitAndInstall: broken, code: 'install-failed' },
    { what: 'the app does not quit', code: 'install-timeout' },
  ]) {
    await t.test(what, async (t) => {
      const app = startManager(t, prepare && { prepare });
      await app.makeReady('1.4.0');
      const giveUp = t.mock.fn();
      app.scripted.replace({ stage: async () => ({ quitAndInstall, cancel: giveUp }) });
      await app.manager.installDownloadedUpdate();
      t.mock.timers.tick(90_000);
      assert.equal(app.done.filter((step) => step === 'relaunch').length, 1);
      assert.equal(giveUp.mock.callCount(), 1);
      assert.equal(readFileSync(app.recordPath, 'utf8'), RECORD.replace('{code}', code));

      const { recordPath } = app;
      t.mock.timers.reset();
      const next = startManager(t, { recordPath });
      next.manager.restoreInterruptedInstall();
      assert.deepEqual(next.shown, [`error ${code} watched`]);
      await next.manager.checkForUpdates();
      assert.deepEqual(next.done, ['recovery']);
      next.site.paused = true;
      await next.manager.checkForUpdates(true);
      assert.equal(existsSync(recordPath), false);
    });
  }
});

test('confirms the installation when the new version starts', async (t) => {
  const { manager, recordPath, makeReady } = startManager(t);
  await makeReady('1.4.0');
  await manager.installDownloadedUpdate();
  assert.equal(readFileSync(recordPath, 'utf8'), RECORD.replace('{code}', 'install-failed'));
  t.mock.timers.reset();
  const next = startManager(t, { recordPath, currentVersion: '1.4.0' });
  next.manager.restoreInterruptedInstall();
  assert.deepEqual(next.shown, []);
  assert.equal(existsSync(recordPath), false);
});

test('reports that a build has no download site, without sending requests', async (t) => {
  const { manager, done } = startManager(t, { source: 'no-update-origin' });
  assert.equal(
    describe(await manager.checkForUpdates(true)),
    'unsupported no-update-origin watched',
  );
  assert.deepEqual(done, []);
});
