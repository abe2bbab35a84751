import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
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
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { promisify } from 'node:util';
import { startDownloadSite } from '../../../peers/download-site/main.ts';
import { folderWith } from '../../../tests/support/folder.ts';
import { createNetworkFetch } from '../desktop/network-fetch.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { DownloadReport, SystemName, SystemTool } from '../platform.ts';
import { swapBundles } from './macos.ts';
import { isBeingReplaced } from './swap.ts';
import { createUpdater } from './updater.ts';

const never = new AbortController().signal;

/**
 * Prepares an installed app and a download site. `outputOf` returns the output of the system's
 * programs.
 */
async function prepare(
  t: TestContext,
  system: SystemName,
  outputOf: (tool: SystemTool) => string | Promise<string> = () => '',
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

  const called: SystemTool[] = [];
  const started: SystemTool[] = [];
  let quits = 0;
  const tools: SystemTools = {
    async run(tool) {
      called.push(tool);
      return outputOf(tool);
    },
    async start(tool) {
      started.push(tool);
      return { processId: process.pid, end() {} };
    },
  };
  const updater = createUpdater({
    system,
    cacheDirectory: () => folder,
    resourcesDirectory,
    executablePath: '/app/running.exe',
    version: () => '1.3.0',
    pace: 1,
    request: createNetworkFetch(async () => ({ http: undefined, https: undefined, direct: [] })),
    tools,
    quit() {
      quits += 1;
    },
  });
  const reports: DownloadReport[] = [];
  async function download(version = '1.4.0', size?: number) {
    const release = await updater.check(`${site.origin}/v${version}/`, never);
    const file = { ...release.file, size: size ?? release.file.size };
    return updater.download(
      { ...release, file },
      {
        directory,
        signal: never,
        onProgress: (report) => void reports.push(report),
      },
    );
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

test('reuses a complete download, and keeps only files that match the feed', async (t) => {
  const { site, folder, directory, reports, download } = await prepare(t, 'win32');
  const fetched = () => site.requests.filter(({ path }) => path.includes('.exe')).length;
  await assert.rejects(download('1.4.0', 2 ** 50), /too little room/);
  assert.equal(fetched(), 0);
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

test('verifies checksum, publisher and version before an installation on Windows', async (t) => {
  let signer = '';
  let version = '1.4.0\r\n';
  const { updater, folder, called, started, download, quits } = await prepare(t, 'win32', () => {
    if (signer) throw new Error(signer);
    return version;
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
  // A new instance would otherwise run the old version while its files are being replaced.
  assert.equal(isBeingReplaced(folder, '1.3.0'), true);
  assert.equal(isBeingReplaced(folder, '1.4.0'), false);
  staged.cancel();
  assert.equal(isBeingReplaced(folder, '1.3.0'), false);

  version = '1.3.0\r\n';
  await assert.rejects(updater.stage(update, never), /1\.3\.0, which is not newer/);
  signer = 'Signed by another publisher';
  await assert.rejects(updater.stage(update, never), /another publisher/);
  signer = '';
  version = '';
  const late = await updater.stage(update, never);
  const calls = called.length;
  const bytes = readFileSync(update.path);
  bytes[100] = 0;
  writeFileSync(update.path, bytes);
  await assert.rejects(late.quitAndInstall(), /has changed since/);
  await assert.rejects(updater.stage(update, never), /has changed since/);
  assert.equal(called.length, calls);
  assert.deepEqual([started.length, quits()], [1, 1]);
});

test('ignores running installers from outside the cache', async (t) => {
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

const DESCRIPTION = 'Contents/Resources/app/package.json';

function makeBundle(path: string, version: string, ...marks: readonly string[]): void {
  const description = join(path, DESCRIPTION);
  mkdirSync(dirname(description), { recursive: true });
  writeFileSync(description, `{"version":"${version}"}\n`);
  for (const mark of marks) writeFileSync(join(path, mark), '');
}

test('stages only a newer bundle of the same developer on macOS', async (t) => {
  let verified = true;
  let archived = '';
  const { updater, folder, bundle, started, download, quits } = await prepare(
    t,
    'darwin',
    (tool) => {
      const [first, , , place = ''] = tool.arguments;
      if (tool.program.endsWith('ditto')) {
        if (archived) makeBundle(join(place, 'New.app'), archived);
        else symlinkSync('../Orvane AI.app', join(place, 'New.app'));
      }
      if (first === '--display') return 'designated => identifier "a" and anchor apple generic\n';
      if (first === '--verify' && !verified) throw new Error('requirement not met');
      return '';
    },
  );
  assert.equal(updater.appBundle, bundle);
  const update = await download();

  await assert.rejects(updater.stage(update, never), /holds no application/);
  archived = '1.2.0';
  await assert.rejects(updater.stage(update, never), /1\.2\.0, which is not newer/);
  archived = '1.4.0';
  verified = false;
  await assert.rejects(updater.stage(update, never), /requirement not met/);
  const rest = ['Orvane AI.app', 'pending'];
  assert.deepEqual(readdirSync(folder).toSorted(), rest);

  verified = true;
  await updater.stage(update, never);
  await updater.removeStaged();
  assert.deepEqual(readdirSync(folder).toSorted(), rest);
  const staged = await updater.stage(update, never);
  await staged.quitAndInstall();
  assert.equal(quits(), 1);
  assert.equal(started[0]?.program, '/bin/sh');
  assert.deepEqual(started[0]?.environment, { PATH: '/usr/bin:/bin' });
});

test('restores the old bundle if the new one was modified or does not open', async (t) => {
  const cases = [
    { what: 'in order', version: '1.4.0', marks: [], opened: ['1.4.0'] },
    { what: 'does not open', version: '1.4.0', marks: ['unable'], opened: ['1.4.0', '1.3.0'] },
    { what: 'changed', version: '1.4.0', marks: ['changed'], opened: ['1.3.0'] },
    { what: 'another version', version: '1.2.0', marks: [], opened: ['1.3.0'] },
    { what: 'gone', version: undefined, marks: [], opened: ['1.3.0'] },
  ];
  // Replaces the system's programs. One of them simulates a logout at the worst moment.
  const tools = folderWith(t, {
    mv: '/bin/mv "$@"\nmoved=$?\nkill "$PPID"\nexit "$moved"',
    codesign: '[ -e "$5" ] && [ ! -e "$5/changed" ]',
    open: `cat "$1/${DESCRIPTION}"\n[ ! -e "$1/unable" ]`,
  });
  for (const name of readdirSync(tools)) {
    const path = join(tools, name);
    writeFileSync(path, `#!/bin/sh\n${readFileSync(path, 'utf8')}\n`);
    chmodSync(path, 0o755);
  }
  for (const { what, version, marks, opened } of cases) {
    const home = folderWith(t, {});
    const running = join(home, 'Orvane AI.app');
    const folder = join(home, 'staged');
    const path = join(folder, 'New.app');
    makeBundle(running, '1.3.0');
    mkdirSync(folder);
    if (version) makeBundle(path, version, ...marks);
    const { program, arguments: values } = swapBundles(
      { folder, path, requirement: 'anchor apple', description: '{"version":"1.4.0"}\n' },
      running,
      // No process has this ID.
      2 ** 30,
    );
    const env = { ...process.env, PATH: `${tools}:${process.env.PATH}` };
    const { stdout } = await promisify(execFile)(program, values, { env });
    const lines = opened.map((each) => `{"version":"${each}"}\n`);
    assert.equal(stdout, lines.join(''), what);
    assert.equal(readFileSync(join(running, DESCRIPTION), 'utf8'), lines.at(-1), what);
    assert.deepEqual(readdirSync(home), ['Orvane AI.app'], what);
  }
});

test('rejects updates over unencrypted connections', async (t) => {
  const { updater } = await prepare(t, 'darwin');
  await assert.rejects(updater.check('http://download.test/v1.4.0/', never), /over HTTPS only/);
});
