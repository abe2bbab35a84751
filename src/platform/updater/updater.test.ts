import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { promisify } from 'node:util';
import { startDownloadSite } from '../../../peers/download-site/main.ts';
import { createNetworkFetch } from '../desktop/network-fetch.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { DownloadReport, SystemName, Tool } from '../platform.ts';
import { swapBundles } from './macos.ts';
import { createUpdater } from './updater.ts';

const never = new AbortController().signal;

/** An installed app beside a download site. `answer` stands in for the system's programs. */
async function prepare(
  t: TestContext,
  system: SystemName,
  answer: (tool: Tool) => string | Promise<string> = () => '',
) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-updater-'));
  const site = await startDownloadSite();
  t.after(async () => {
    await site.stop();
    rmSync(folder, { recursive: true });
  });
  const bundle = join(folder, 'Orvane AI.app');
  const resourcesDirectory = join(bundle, 'Contents', 'Resources');
  const directory = join(folder, 'pending');
  mkdirSync(resourcesDirectory, { recursive: true });
  mkdirSync(directory);

  const called: Tool[] = [];
  const started: Tool[] = [];
  let quits = 0;
  const tools: SystemTools = {
    async run(tool) {
      called.push(tool);
      return answer(tool);
    },
    async start(tool) {
      started.push(tool);
      return () => {};
    },
  };
  const updater = createUpdater({
    system,
    cacheDirectory: () => folder,
    resourcesDirectory,
    executablePath: '/app/running.exe',
    pace: 1,
    fetch: createNetworkFetch(async () => ({ http: undefined, https: undefined, direct: [] })),
    tools,
    quit() {
      quits += 1;
    },
  });
  const reports: DownloadReport[] = [];
  async function download(version = '1.4.0') {
    const release = await updater.check(`${site.origin}/v${version}/`, never);
    return updater.download(release, {
      directory,
      signal: never,
      onProgress: (report) => void reports.push(report),
    });
  }
  return {
    site,
    updater,
    folder,
    bundle,
    directory,
    called,
    started,
    reports,
    download,
    quits: () => quits,
  };
}

test('a download is fetched once, and only what the feed names is kept', async (t) => {
  const { site, folder, directory, reports, download } = await prepare(t, 'win32');
  const fetched = () => site.requests.filter(({ path }) => path.includes('.exe')).length;
  site.play('damaged', 1);
  await assert.rejects(download(), /not the file that its feed names/);
  assert.deepEqual(readdirSync(directory), []);

  writeFileSync(join(directory, 'left.part'), 'of a run that was killed');
  site.play('slow-download', 1);
  const { path } = await download();
  assert.deepEqual(readdirSync(directory), ['Orvane-AI-1.4.0-win-x64.exe']);
  assert.ok(reports.length > 3 && reports.length <= 15, `${reports.length} reports in 3 seconds`);

  await download();
  assert.equal(fetched(), 2);
  appendFileSync(path, '!');
  await download();
  assert.equal(fetched(), 3);
  renameSync(path, join(folder, 'elsewhere'));
  symlinkSync(join(folder, 'elsewhere'), path);
  await download();
  assert.equal(fetched(), 4);
});

test('on Windows a download is installed when its bytes and its publisher are right', async (t) => {
  let signer = '';
  const { updater, called, started, download, quits } = await prepare(t, 'win32', () => {
    if (signer) throw new Error(signer);
    return '';
  });
  const update = await download();
  const staged = await updater.stage(update, never);
  assert.deepEqual(called[0]?.environment, {
    RUNNING_APP: '/app/running.exe',
    DOWNLOADED_UPDATE: update.path,
  });
  assert.match(String(called[0]?.program), /^[A-Z]:\\.+\\System32\\.+\\powershell\.exe$/);
  await staged.quitAndInstall();
  assert.equal(started[0]?.program, update.path);
  assert.equal(quits(), 1);

  signer = 'Signed by another publisher';
  await assert.rejects(updater.stage(update, never), /another publisher/);
  signer = '';
  const bytes = readFileSync(update.path);
  bytes[100] = 0;
  writeFileSync(update.path, bytes);
  await assert.rejects(updater.stage(update, never), /has changed since/);
  assert.equal(called.length, 2);
});

test('only an installer that was started from the cache counts as running', async (t) => {
  let output = '';
  const { updater, folder, directory } = await prepare(t, 'win32', () => output);
  const ours = join(directory, 'Orvane-AI-1.4.0.exe');
  const elsewhere = process.execPath;
  writeFileSync(ours, '');
  for (const [paths, running] of [
    [undefined, false],
    [elsewhere, false],
    [[join(folder, 'gone.exe'), elsewhere], false],
    [[elsewhere, ours], true],
  ] as const) {
    output = paths === undefined ? '' : JSON.stringify(paths);
    assert.equal(await updater.installerRunning(), running, output);
  }
  output = '{"path":1}';
  await assert.rejects(updater.installerRunning(), /Invalid installer process response/);
});

test('on macOS the new bundle is checked beside the old one, which it then replaces', async (t) => {
  let verified = true;
  let linked = false;
  const { updater, folder, bundle, directory, started, download, quits } = await prepare(
    t,
    'darwin',
    (tool) => {
      const [first, , , place = ''] = tool.arguments;
      if (tool.program.endsWith('ditto') && linked) {
        symlinkSync('../Orvane AI.app', join(place, 'New.app'));
      } else if (tool.program.endsWith('ditto')) {
        mkdirSync(join(place, 'New.app'));
        writeFileSync(join(place, 'New.app', 'version'), '1.4.0');
      }
      if (first === '--display') return 'designated => identifier "a" and anchor apple generic\n';
      if (first === '--verify' && !verified) throw new Error('requirement not met');
      return '';
    },
  );
  writeFileSync(join(bundle, 'version'), '1.3.0');
  assert.equal(updater.appBundle, bundle);
  const update = await download();

  linked = true;
  await assert.rejects(updater.stage(update, never), /holds no application/);
  linked = false;
  verified = false;
  await assert.rejects(updater.stage(update, never), /requirement not met/);
  assert.deepEqual(readdirSync(folder).toSorted(), ['Orvane AI.app', 'pending']);

  verified = true;
  const staged = await updater.stage(update, never);
  await staged.quitAndInstall();
  assert.equal(quits(), 1);
  assert.equal(started[0]?.program, '/bin/sh');
  assert.deepEqual(started[0]?.environment, { PATH: '/usr/bin:/bin' });

  const place = join(folder, '.Orvane AI.app.update');
  // The person logs out at the worst moment.
  const move = '#!/bin/sh\n/bin/mv "$@"\nmoved=$?\nkill "$PPID"\nexit "$moved"\n';
  writeFileSync(join(directory, 'mv'), move, { mode: 0o755 });
  /** The real script, for a process that has ended, with a harmless opener. */
  const swap = (path: string) => {
    const { program, arguments: values } = swapBundles(
      { folder: place, path },
      bundle,
      2 ** 30,
      'true',
    );
    const env = { ...process.env, PATH: `${directory}:${process.env.PATH}` };
    return promisify(execFile)(program, values, { env });
  };
  const version = () => readFileSync(join(bundle, 'version'), 'utf8');
  await swap(join(place, 'New.app'));
  assert.equal(version(), '1.4.0');
  mkdirSync(place);
  await swap(join(place, 'missing.app'));
  assert.equal(version(), '1.4.0');
  assert.deepEqual(readdirSync(folder).toSorted(), ['Orvane AI.app', 'pending']);
});

test('updates come from nobody who could be somebody else', async (t) => {
  const { updater } = await prepare(t, 'darwin');
  await assert.rejects(updater.check('http://download.test/v1.4.0/', never), /over HTTPS only/);
});
