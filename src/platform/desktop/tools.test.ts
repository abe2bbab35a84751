import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { systemCommands } from './tool-commands.ts';
import { createTools } from './tools.ts';

const HOSTILE = `-e "; $(touch x) ' & <b>`;

test('on every system a value stays out of the scripts', () => {
  for (const commands of Object.values(systemCommands)) {
    for (const command of [
      commands['open-external'](HOSTILE),
      commands['open-path'](HOSTILE),
      commands['pick-folder'](HOSTILE),
      commands['show-error'](HOSTILE, HOSTILE),
    ]) {
      const script = command.arguments.filter((_value, index) =>
        ['-e', '-Command'].includes(command.arguments[index - 1] ?? ''),
      );
      assert.doesNotMatch(script.join('\n'), /touch/, command.program);
    }
  }
});

/** Puts the only program that the search path knows in the place of the system's. */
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

const tools = createTools({ system: 'linux', standIn: undefined });
const posix = { skip: process.platform === 'win32' };

test('only web addresses are opened, and a refusal is told', posix, async (t) => {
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

test('a picked folder, a closed question and a missing display differ', posix, async (t) => {
  const answers = [
    ['echo "/home/a b "', '/home/a b '],
    ['exit 1', undefined],
  ] as const;
  for (const [script, expected] of answers) {
    await t.test(script, async (t) => {
      replaceSearchPath(t, { name: 'zenity', script });
      assert.equal(await tools.pickFolder('Folder'), expected);
    });
  }
  await t.test('no display', async (t) => {
    replaceSearchPath(t, { name: 'zenity', script: 'echo "cannot open display: " >&2; exit 1' });
    await assert.rejects(tools.pickFolder('Folder'), /cannot open display/);
  });
});

test('a missing tool is named, and an error still reaches the terminal', async (t) => {
  replaceSearchPath(t);
  await assert.rejects(tools.openExternal('https://a.test'), {
    message: '"xdg-open" is not installed.',
  });
  await assert.rejects(tools.pickFolder('Folder'), { message: '"zenity" is not installed.' });
  const terminal = t.mock.method(console, 'error', () => undefined);
  await tools.showError('Title', 'Text');
  assert.deepEqual(terminal.mock.calls[0]?.arguments, ['Title\nText']);
});
