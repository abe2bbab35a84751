import assert from 'node:assert/strict';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { auditLaunchAgents, quarantineAppBundleLaunchAgents } from './launch-agents.ts';
import { appBundlePathFromExecutable, pluginOwnerOf } from './record.ts';
import { type CommandResult, runCommand } from './run-command.ts';

const BUNDLE = '/Applications/Orvane AI.app';
const APP = `${BUNDLE}/Contents/MacOS/Orvane AI`;
const SWITCH = 'ORVANE_RUN_AS_SCRIPT';

/**
 * Creates a Mac with these launch agents, all of them loaded. Its property lists are JSON, and its
 * tools do what the app needs of plutil and launchctl.
 */
function prepareMac(t: TestContext, agents: Readonly<Record<string, object>>) {
  const homeDirectory = mkdtempSync(join(tmpdir(), 'orvane-mac-'));
  t.after(() => rmSync(homeDirectory, { recursive: true }));
  const folder = join(homeDirectory, 'Library', 'LaunchAgents');
  mkdirSync(folder, { recursive: true });
  const install = (name: string, agent: object) =>
    writeFileSync(join(folder, `${name}.plist`), JSON.stringify({ Label: name, ...agent }));
  for (const [name, agent] of Object.entries(agents)) install(name, agent);

  const loaded = new Set(Object.keys(agents));
  const disabled: string[] = [];
  /** Commands that start like one of these fail. */
  const failingCommands = new Set<string>();
  const result = (code: number, stdout = '', stderr = ''): CommandResult => ({
    code,
    stdout,
    stderr,
  });

  async function run(tool: string, args: readonly string[]): Promise<CommandResult> {
    const [verb = '', target = '', path = ''] = args;
    const label = basename(target);
    const command = [basename(tool), ...args].join(' ');
    if ([...failingCommands].some((start) => command.startsWith(start)))
      return result(5, '', 'broken\n');
    if (tool === '/usr/bin/plutil') {
      const [, format, , output = '', source = ''] = args;
      if (format === 'json') return result(0, readFileSync(source, 'utf8'));
      copyFileSync(source, output);
      return result(0);
    }
    assert.equal(tool, '/bin/launchctl');
    assert.match(target, /^gui\/501(\/[\w.-]+)?$/);
    if (verb === 'bootstrap') loaded.add(basename(path, '.plist'));
    if (verb === 'disable') disabled.push(label);
    if (verb === 'bootout') return result(loaded.delete(label) ? 0 : 3);
    if (verb === 'print') return result(target === 'gui/501' || loaded.has(label) ? 0 : 113);
    return result(0);
  }

  const lines: string[] = [];
  const ravkHome = join(homeDirectory, 'harness');
  const options = {
    ravkHome,
    appBundlePath: BUNDLE,
    log: (line: string) => void lines.push(line),
    platform: 'darwin',
    homeDirectory,
    uid: 501,
    runCommand: run,
  } as const;
  return {
    options,
    install,
    loaded,
    disabled,
    failingCommands,
    lines,
    folder,
    files: () => readdirSync(folder).sort(),
    read: (name: string) => JSON.parse(readFileSync(join(folder, `${name}.plist`), 'utf8')),
    audit: (changes = {}) => auditLaunchAgents({ ...options, ...changes }),
    quarantine: (changes = {}) => quarantineAppBundleLaunchAgents({ ...options, ...changes }),
  };
}

test('repairs an agent that would start the app, and removes it when it comes back a fourth time', async (t) => {
  const unsafe = {
    Program: APP,
    ProgramArguments: [APP, '/x/node_modules/a/node_modules/@team/notes/run.js'],
    EnvironmentVariables: { LANG: 'en' },
    KeepAlive: true,
  };
  // A label can equal the name of an object's built-in member.
  const mac = prepareMac(t, { constructor: unsafe });
  for (const repairs of [1, 2, 3]) {
    const { findings, failures } = await mac.audit();
    assert.deepEqual(failures, []);
    assert.partialDeepStrictEqual(findings, [
      { action: 'repaired', owner: '@team/notes', repairs },
    ]);
    const variables = { LANG: 'en', [SWITCH]: '1' };
    assert.deepEqual(mac.read('constructor'), {
      Label: 'constructor',
      ...unsafe,
      EnvironmentVariables: variables,
    });
    assert.ok(mac.loaded.has('constructor'));
    assert.deepEqual(await mac.audit(), { findings: [], failures: [] });
    mac.install('constructor', unsafe);
  }
  const { findings } = await mac.audit();
  assert.partialDeepStrictEqual(findings, [{ action: 'disabled', repairs: 3 }]);
  assert.deepEqual([mac.files(), [...mac.loaded], mac.disabled], [[], [], ['constructor']]);
  assert.ok(findings[0]?.backupPath.includes('quarantined-components'));
  assert.ok(existsSync(findings[0]?.backupPath ?? ''));
  assert.equal(
    mac.lines.at(-1),
    '[launch-agents] disabled constructor after repeated unsafe recreation',
  );
});

test('repairs only agents of the app, and removes all of them before an update', async (t) => {
  const safe = { Program: APP, EnvironmentVariables: { [SWITCH]: true } };
  const mac = prepareMac(t, {
    safe,
    'by-argument': { ProgramArguments: [APP], EnvironmentVariables: { [SWITCH]: 1 } },
    runtime: { Program: `${BUNDLE}/Contents/Resources/app/node_modules/node/bin/node` },
    sibling: { Program: `${BUNDLE}2/Contents/MacOS/x` },
    outside: { Program: '/bin/sh', ProgramArguments: [APP] },
    relative: { Program: 'Orvane AI', ProgramArguments: ['Orvane AI'] },
    nameless: { Program: APP, Label: 'two words' },
  });
  writeFileSync(join(mac.folder, 'broken.plist'), '<plist');
  symlinkSync('safe.plist', join(mac.folder, 'link.plist'));
  const nameless = `${join(mac.folder, 'nameless.plist')}: missing a safe LaunchAgent label or user id`;
  assert.deepEqual(await mac.audit(), { findings: [], failures: [nameless] });
  assert.deepEqual(await mac.quarantine({ platform: 'win32' }), { findings: [], failures: [] });

  mac.loaded.delete('safe');
  const { findings, failures } = await mac.quarantine();
  assert.deepEqual(findings.map(({ label }) => label).sort(), ['by-argument', 'runtime', 'safe']);
  assert.deepEqual(failures, [nameless]);
  assert.deepEqual(
    mac.files(),
    ['broken', 'link', 'nameless', 'outside', 'relative', 'sibling'].map((name) => `${name}.plist`),
  );
});

test("keeps an agent's file until its service is known to have stopped", async (t) => {
  const mac = prepareMac(t, { a: { Program: APP } });
  const path = join(mac.folder, 'a.plist');
  const stays = { findings: [], failures: [`${path}: quarantine failed (broken)`] };
  mac.failingCommands.add('launchctl bootout');
  assert.deepEqual(await mac.quarantine(), stays);
  mac.loaded.clear();
  mac.failingCommands.add('launchctl print');
  assert.deepEqual(await mac.quarantine(), stays);

  mac.failingCommands.delete('launchctl print');
  mac.failingCommands.add('plutil -convert xml1');
  const { findings, failures } = await mac.audit();
  assert.deepEqual(failures, [`${path}: repair failed (broken)`]);
  assert.partialDeepStrictEqual(findings, [{ action: 'quarantined' }]);
  assert.deepEqual(mac.files(), []);
});

test("finds an agent's package and the app's bundle in paths", () => {
  const owners: readonly (readonly [record: object, owner: string | undefined])[] = [
    [{ ProgramArguments: [1, '/x/node_modules/notes/run.js'] }, 'notes'],
    [{ Program: '/x/node_modules/@team', ProgramArguments: ['/node_modules/b'] }, 'b'],
    [{ Program: '/x/node_modules/' }, undefined],
    [{}, undefined],
  ];
  for (const [record, owner] of owners) assert.equal(pluginOwnerOf({ ...record }), owner);
  assert.equal(appBundlePathFromExecutable(APP), BUNDLE);
  assert.equal(appBundlePathFromExecutable('/usr/bin/node'), undefined);
});

test('reports a tool that fails or is missing', async () => {
  const script = 'console.log("a".repeat(70000)); console.error("why"); process.exitCode = 3';
  const failed = await runCommand(process.execPath, ['-e', script]);
  assert.deepEqual([failed.code, failed.stdout.length, failed.stderr], [3, 65_536, 'why\n']);
  assert.partialDeepStrictEqual(await runCommand('/no/such/tool', []), { code: null, stdout: '' });
});
