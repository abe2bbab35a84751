import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startDesktop } from '../../../peers/desktop-tools/desktop.ts';
import { createDesktopTools } from './desktop-tools.ts';
import { systemCommands, type ToolCommand } from './tool-commands.ts';

const HOSTILE = `-e "; $(touch x) ' & <b>`;

test('never puts a value into a script on any system', () => {
  const all = Object.values(systemCommands).flatMap((commands) =>
    Object.values<(...values: [string, string, string, string]) => ToolCommand>(commands),
  );
  for (const create of all) {
    const command = create(HOSTILE, HOSTILE, HOSTILE, HOSTILE);
    const script = command.arguments.map((value, index) => {
      const before = command.arguments[index - 1];
      if (before === '-EncodedCommand') return Buffer.from(value, 'base64').toString('utf16le');
      return before === '-e' ? value : '';
    });
    assert.doesNotMatch(script.join('\n'), /touch/, command.program);
  }
});

/** Replaces the search path, so that it contains only this program. */
function replaceSearchPath(t: TestContext, program?: { name: string; script: string }): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-tools-'));
  if (program) {
    const path = join(folder, program.name);
    writeFileSync(path, `#!/bin/sh\n${program.script}\n`);
    chmodSync(path, 0o755);
  }
  const { PATH } = process.env;
  process.env.PATH = folder;
  t.after(() => {
    process.env.PATH = PATH;
    rmSync(folder, { recursive: true });
  });
  return folder;
}

const tools = createDesktopTools({ system: 'linux', standIn: undefined });
const posix = { skip: process.platform === 'win32' };

test('opens only web addresses, and reports failures', posix, async (t) => {
  const folder = replaceSearchPath(t, {
    name: 'xdg-open',
    script: `printf '%s\\n' "$@" >> "$0.calls"; [ "$1" != https://broken.test/ ]`,
  });
  await tools.openExternal(`https://a.test/?q=${HOSTILE}`);
  await assert.rejects(tools.openExternal('https://broken.test'), /could not open/);
  for (const address of ['file:///etc/passwd', 'javascript:alert(1)', '--help']) {
    await assert.rejects(tools.openExternal(address));
  }
  assert.equal(await tools.openPath('/tmp/-e $(x)'), '');
  assert.equal(
    readFileSync(join(folder, 'xdg-open.calls'), 'utf8'),
    `${new URL(`https://a.test/?q=${HOSTILE}`).href}\nhttps://broken.test/\n/tmp/-e $(x)\n`,
  );
});

test('tells chosen paths, a canceled dialog and a missing display apart', posix, async (t) => {
  const answers = [
    ['echo "/home/a b "', ['/home/a b ']],
    [`IFS==; set -- $4; printf '/a\\n/b%s/c d/\\n' "$2"`, ['/a\n/b', '/c d']],
    ['exit 1', []],
  ] as const;
  for (const [script, expected] of answers) {
    await t.test(script, async (t) => {
      replaceSearchPath(t, { name: 'zenity', script });
      assert.deepEqual(await tools.pick({ kind: 'files', title: 'Files' }), expected);
    });
  }
  await t.test('no display', async (t) => {
    replaceSearchPath(t, { name: 'zenity', script: 'echo "cannot open display: " >&2; exit 1' });
    await assert.rejects(tools.pick({ kind: 'folder', title: 'Folder' }), /cannot open display/);
  });
});

test('names a missing tool, and prints errors to the terminal instead', async (t) => {
  replaceSearchPath(t);
  await assert.rejects(tools.openExternal('https://a.test'), {
    message: '"xdg-open" is not installed.',
  });
  await assert.rejects(tools.pick({ kind: 'folder', title: 'Folder' }), {
    message: '"zenity" is not installed.',
  });
  const terminal = t.mock.method(console, 'error', () => undefined);
  await tools.showError('Title', 'Text');
  assert.deepEqual(terminal.mock.calls[0]?.arguments, ['Title\nText']);
});

test('adds a missing ending, and asks again before it replaces a file', posix, async (t) => {
  for (const [found, dialogs] of [
    ['no file', 1],
    ['an older file', 2],
  ] as const) {
    await t.test(found, async (t) => {
      const folder = replaceSearchPath(t, {
        name: 'zenity',
        // Leaves out the ending the first time, then confirms the suggestion.
        script: `for word; do case $word in --filename=*) name=\${word#*=};; esac; done
          [ -e "$0.calls" ] || name=\${name%.zip}
          echo >> "$0.calls"; echo "$name"`,
      });
      const suggestion = join(folder, 'diagnostics.zip');
      if (dialogs > 1) writeFileSync(suggestion, 'an older one');
      const filter = { name: 'Zip', ending: 'zip' };
      assert.equal(await tools.pickSavePath({ title: 'Save', suggestion, filter }), suggestion);
      assert.equal(readFileSync(join(folder, 'zenity.calls'), 'utf8').length, dialogs);
    });
  }
});

test('shows errors of any length', posix, async (t) => {
  const folder = replaceSearchPath(t, { name: 'zenity', script: `printf %s "$4" > "$0.text"` });
  await tools.showError('Title', `What failed\0: ${'x'.repeat(1_000_000)}`);
  const text = readFileSync(join(folder, 'zenity.text'), 'utf8');
  assert.match(text, /^--text=What failed: x{2000}/);
});

test('opens the folder if no file manager can show the file in it', posix, async (t) => {
  const folder = replaceSearchPath(t, {
    name: 'xdg-open',
    script: `printf '%s\\n' "$@" >> "$0.calls"`,
  });
  assert.equal(await tools.revealPath('/tmp/a, b/c'), '');
  assert.equal(readFileSync(join(folder, 'xdg-open.calls'), 'utf8'), '/tmp/a, b\n');
  assert.equal(await tools.trashPath('/tmp/x'), '"gio" is not installed.');
});

test('lets a test program replace the desktop’s tools', posix, async (t) => {
  const desktop = await startDesktop();
  t.after(desktop.stop);
  Object.assign(process.env, desktop.environment);
  const { pick, pickSavePath, trashPath } = createDesktopTools({
    system: 'linux',
    standIn: desktop.environment.ORVANE_DESKTOP_TOOLS,
  });
  desktop.choose('pick-files', '/a', '/b, c');
  desktop.choose('pick-save-path', '/home/report.pdf');
  desktop.fail('trash-path', 'The disk has no trash.');
  assert.deepEqual(await pick({ kind: 'files', title: 'Files' }), ['/a', '/b, c']);
  assert.deepEqual(await pick({ kind: 'folders', title: 'Folders' }), []);
  const save = { title: 'Save', suggestion: '/tmp/report.pdf' };
  assert.equal(await pickSavePath(save), '/home/report.pdf');
  assert.equal(await trashPath('/a'), 'The disk has no trash.');
  assert.deepEqual(desktop.calls.at(-2)?.values, ['Save', '/tmp', 'report.pdf']);
  await pickSavePath({ ...save, filter: { name: 'Zip', ending: 'zip' } });
  assert.deepEqual(desktop.calls.at(-1)?.values.slice(3), ['Zip', 'zip']);
});
