import assert from 'node:assert/strict';
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith, readText } from '../../../../tests/support/folder.ts';
import { type ProviderFileKind, pruneProviderText } from './provider-text.ts';
import { restrictToGateway } from './restrict-to-gateway.ts';

const PATCH = 'profiles/web/cordis.patch.yml';

test('removes all providers but the gateway, and keeps every other byte', () => {
  const untouched = `# my notes
locale:   { preference: en }   # wide
expression:  !!js  () => process.env.HOME
long: "${'word '.repeat(40)}"
`;
  const cases: readonly (readonly [
    kind: ProviderFileKind,
    before: string,
    after: string,
    removed: string,
  ])[] = [
    [
      'legacy-settings',
      `${untouched}llm-pi-ai:
    providers:
        openai: { apiKey: one }
        # ours
        zavro-gateway:
            timeout: 5
            models: [ a, b ]
        12:
            apiKey: |
                two
    other: 1
`,
      `${untouched}llm-pi-ai:
    providers:
        # ours
        zavro-gateway:
            timeout: 5
    other: 1
`,
      'openai, (unnamed), models',
    ],
    [
      'legacy-settings',
      `llm-pi-ai:\r\n  providers:\r\n    zavro-gateway:\r\n      models: []\r\n    openai:\r\n${untouched}`,
      untouched,
      'openai, models',
    ],
    ['legacy-settings', 'llm-pi-ai: { providers: { openai: {} } }', '{}\n', 'openai'],
    [
      'legacy-settings',
      '\ufeffllm-pi-ai: { providers: { openai: {} } }\na: 1\n',
      '\ufeffa: 1\n',
      'openai',
    ],
    [
      'legacy-settings',
      '{"llm-pi-ai": {"providers": {"zavro-gateway": {"a": 1}, "x": {}, "y": {}}, "b": 2}}',
      '{"llm-pi-ai": {"providers": {"zavro-gateway": {"a": 1}}, "b": 2}}',
      'x, y',
    ],
    [
      'profile-patch',
      `- id: llm-pi-ai
  insert: [ { name: llm-pi-ai } ]
  config: { providers: { kept: {} } }
- config:
    providers:
      openai: {}
  disabled: !!js isWindows
  id: llm-pi-ai
- id: other
  config: { providers: { kept: {} } }
- id: llm-pi-ai
  name: '@kestrova-ai/llm-pi-ai'
  config:
    providers: { openai: {} }
`,
      `- id: llm-pi-ai
  insert: [ { name: llm-pi-ai } ]
  config: { providers: { kept: {} } }
- disabled: !!js isWindows
  id: llm-pi-ai
- id: other
  config: { providers: { kept: {} } }
`,
      'openai, openai',
    ],
  ];
  for (const [kind, before, after, removed] of cases) {
    const pruned = pruneProviderText(kind, before);
    assert.ok(typeof pruned === 'object', before);
    assert.equal(pruned.text, after);
    const names = [...pruned.removedProviders, ...(pruned.removedGatewayModels ? ['models'] : [])];
    assert.equal(names.join(', '), removed);
    assert.equal(pruneProviderText(kind, after), 'unchanged');
  }
});

test('removes providers before a launch, and keeps a copy of the settings', async (t) => {
  const settings = 'llm-pi-ai: { providers: { openai: { apiKey: secret } } }\na: 1\n';
  const patch = '- id: llm-pi-ai\n  config:\n    providers: { zavro-gateway: { models: [m] } }\n';
  const home = folderWith(t, { 'settings.yaml': settings, [PATCH]: patch });
  chmodSync(join(home, 'settings.yaml'), 0o644);
  writeFileSync(join(home, 'profiles/web/package.json.lock'), '999999999\n');

  const lines = await clean(home);
  assert.equal(readText(home, 'settings.yaml'), 'a: 1\n');
  assert.equal(readText(home, PATCH), '[]\n');
  const modes = ['settings.yaml', PATCH].map((path) => statSync(join(home, path)).mode & 0o777);
  assert.deepEqual(modes, [0o644, 0o600]);
  assert.equal(lines.length, 2);
  assert.match(lines[0] ?? '', /^\[desktop\] settings\.yaml: removed providers openai \(/);
  assert.match(lines[1] ?? '', /^\[desktop\] profiles.+: removed the stored zavro-gateway model/);
  const backups = lines.map((line) => line.split('; backup ')[1] ?? '');
  assert.deepEqual(
    backups.map((path) => [readText(path, ''), statSync(path).mode & 0o777]),
    [
      [settings, 0o600],
      [patch, 0o600],
    ],
  );
  assert.deepEqual(readdirSync(join(home, 'profiles/web')).filter(isLock), []);
  assert.deepEqual(await clean(home), []);
});

test("deletes all stored copies of the gateway's token", async (t) => {
  const home = folderWith(t, {
    '.credentials.yaml': `# keep me
RAVK_GATEWAY_BROKER_TOKEN: old
refs:
  RAVK_GATEWAY_BROKER_TOKEN: older # gone too
OTHER:   'mine'
`,
  });
  assert.match(
    (await clean(home)).join(),
    /^\[desktop\] removed RAVK_\w+ from \.credentials\.yaml;/,
  );
  assert.equal(readText(home, '.credentials.yaml'), "# keep me\nrefs:\n  {}\nOTHER:   'mine'\n");
  assert.equal(existsSync(join(home, '.credentials.yaml.lock')), false);
});

test('leaves a file unchanged if it cannot be cleaned safely, and logs the reason', async (t) => {
  const token = 'RAVK_GATEWAY_BROKER_TOKEN';
  const cases: readonly (readonly [path: string, text: string, line: RegExp | undefined])[] = [
    ['.credentials.yaml', `${token}: a\nb: 1\nb: 2\n`, /credentials\.yaml is not valid YAML/],
    ['.credentials.yaml', `# ${token}\nother: ${token}\n`, undefined],
    ['settings.yaml', 'llm-pi-ai: { providers: { x: 1 } }\nb: 1\nb: 2\n', /is not valid YAML/],
    [
      'settings.yaml',
      'llm-pi-ai: { providers: { x: &shared { a: 1 } } }\nb: *shared\n',
      /could not remove non-Gateway providers from settings\.yaml: Unresolved alias/,
    ],
  ];
  for (const [path, text, expected] of cases) {
    const home = folderWith(t, { [path]: text });
    const lines = await clean(home);
    assert.deepEqual(readdirSync(home), [path]);
    assert.equal(readText(home, path), text);
    assert.match(lines.join('\n'), expected ?? /^$/);
  }

  // Files in another encoding must not lose any character.
  const places = ['settings.yaml', '.credentials.yaml'];
  const latin = folderWith(t);
  const bytes = Buffer.from(`${token}: a\nname: Ren\xe9e\n`, 'latin1');
  for (const path of places) writeFileSync(join(latin, path), bytes);
  const messages = await clean(latin);
  assert.deepEqual(readdirSync(latin).sort(), places.toSorted());
  for (const path of places) {
    assert.deepEqual(readFileSync(join(latin, path)), bytes);
    assert.ok(messages.some((line) => line.includes(`from ${path}: `) && line.includes('utf-8')));
  }

  // Another running process is writing the file.
  const text = `${token}: a\n`;
  const home = folderWith(t, { '.credentials.yaml': text, '.credentials.yaml.lock': '1\n' });
  assert.match((await clean(home)).join(), /could not remove .+: another program holds/);
  assert.equal(readText(home, '.credentials.yaml'), text);
});

async function clean(home: string): Promise<readonly string[]> {
  const lines: string[] = [];
  await restrictToGateway(home, 'web', (line) => lines.push(line));
  return lines;
}

function isLock(name: string): boolean {
  return name.endsWith('.lock');
}
