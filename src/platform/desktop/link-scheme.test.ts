import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { SystemName, SystemTool } from '../platform.ts';
import { registerLinkScheme } from './link-scheme.ts';

/** What is asked of the system, and the refusal. */
async function register(system: SystemName, directory: string) {
  const asked: string[] = [];
  const refusal = await registerLinkScheme({
    system,
    scheme: 'orvaneai',
    windowClass: 'crx_abc',
    identity: { name: 'Orvane AI', icon: '/icon.png', directory },
    tools: {
      async run(tool: SystemTool) {
        asked.push([tool.program, ...tool.arguments].join(' '));
        return '';
      },
    },
  });
  return { asked, refusal };
}

test('on Linux a folder of any name reaches the desktop as one word', async (t) => {
  const { XDG_DATA_HOME } = process.env;
  const data = mkdtempSync(join(tmpdir(), 'orvane-links-'));
  process.env.XDG_DATA_HOME = data;
  t.after(() => {
    if (XDG_DATA_HOME === undefined) delete process.env.XDG_DATA_HOME;
    else process.env.XDG_DATA_HOME = XDG_DATA_HOME;
    rmSync(data, { recursive: true });
  });
  const words = [
    ['/opt/orvane', '/opt/orvane'],
    ['/a $b "c" 5% d\\e', String.raw`"/a \\$b \\"c\\" 5%% d\\\\e"`],
  ] as const;
  for (const [directory, word] of words) {
    assert.deepEqual(await register('linux', directory), {
      asked: ['xdg-mime default orvaneai.desktop x-scheme-handler/orvaneai'],
      refusal: '',
    });
    const entry = readFileSync(join(data, 'applications', 'orvaneai.desktop'), 'utf8');
    assert.ok(entry.includes(` ${word} %u\n`), entry);
    assert.match(entry, /^StartupWMClass=crx_abc$/m);
  }
});

test('on Windows the link comes last, behind the end of all options', async () => {
  const { asked } = await register('win32', 'C:\\Orvane AI\\app');
  assert.match(
    asked.at(-1) ?? '',
    /open\\command \/ve \/d ".+" "C:\\Orvane AI\\app" "--" "%1" \/f$/,
  );
});

test('on macOS only a bundle has links', async () => {
  const { asked } = await register('darwin', '/Applications/Orvane AI.app/Contents/Resources/app');
  assert.match(asked[0] ?? '', / -f \/Applications\/Orvane AI\.app$/);
  assert.match((await register('darwin', '/src/orvane')).refusal, /bundle/);
});
