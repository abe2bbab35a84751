import assert from 'node:assert/strict';
import { readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import type { SystemName, SystemTool } from '../platform.ts';
import { registerLinkScheme } from './link-scheme.ts';

/** Returns the tools that were run, and the refusal. */
async function register(system: SystemName, directory: string, userData = '/data') {
  const commands: string[] = [];
  const refusal = await registerLinkScheme({
    system,
    scheme: 'orvaneai',
    windowClass: 'crx_abc',
    identity: { name: 'Orvane AI', icon: '/icon.png', directory, path: () => userData },
    tools: {
      async run(tool: SystemTool) {
        commands.push([tool.program, ...tool.arguments].join(' '));
        return '';
      },
    },
  });
  return { commands, refusal };
}

test('registers a path without quotes on Linux, because simple desktops don’t understand them', async (t) => {
  const { XDG_DATA_HOME } = process.env;
  const data = folderWith(t);
  process.env.XDG_DATA_HOME = data;
  t.after(() => {
    if (XDG_DATA_HOME === undefined) delete process.env.XDG_DATA_HOME;
    else process.env.XDG_DATA_HOME = XDG_DATA_HOME;
  });
  const strange = '/a $b "c" 5% d\\e';
  const link = join(data, 'launch', 'app');
  for (const [directory, userData, word] of [
    ['/opt/orvane', data, '/opt/orvane'],
    [strange, data, link],
    // A link in this folder would need quotes, too.
    [strange, join(data, 'my data'), String.raw`"/a \\$b \\"c\\" 5%% d\\\\e"`],
  ] as const) {
    assert.deepEqual(await register('linux', directory, userData), {
      commands: ['xdg-mime default orvaneai.desktop x-scheme-handler/orvaneai'],
      refusal: '',
    });
    const entry = readFileSync(join(data, 'applications', 'orvaneai.desktop'), 'utf8');
    assert.ok(entry.includes(` ${word} %u\n`), entry);
    assert.match(entry, /^StartupWMClass=crx_abc$/m);
  }
  assert.equal(readlinkSync(link), strange);
});

test('passes the link as the last argument on Windows, after the end of the options', async () => {
  const { commands } = await register('win32', 'C:\\Orvane AI\\app');
  assert.match(
    commands.at(-1) ?? '',
    /open\\command \/ve \/d ".+" "C:\\Orvane AI\\app" "--" "%1" \/f$/,
  );
});

test('registers only application bundles on macOS', async () => {
  const { commands } = await register(
    'darwin',
    '/Applications/Orvane AI.app/Contents/Resources/app',
  );
  assert.match(commands[0] ?? '', / -f \/Applications\/Orvane AI\.app$/);
  assert.match((await register('darwin', '/src/orvane')).refusal, /bundle/);
});
