import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  folderWith,
  readText,
  withUnreadableFiles,
  writeFiles,
} from '../../../../tests/support/folder.ts';
import { recoverHome } from '../swap-home.ts';
import { shouldOfferWebHomeImport } from './import-decision.ts';
import { importWebHome, type WebHomeImportOptions, writeSkipDecision } from './import-web-home.ts';
import { countWorkspaceValue, previewWebHome } from './web-home.ts';

const PROFILE = 'profiles/web';
const DECISION = 'harness/.web-import-decision.json';

/** A home from the harness's web version. */
const WEB_FILES = {
  'web/settings.yaml':
    '# mine\nllm-pi-ai: { providers: { openai: {}, zavro-gateway: { a: 1 } } }\n',
  'web/.credentials.yaml': 'OPENAI: secret\n',
  'web/sessions/one/messages.jsonl': '{}',
  'web/logs/old.log': 'x',
  [`web/${PROFILE}/package.json`]: JSON.stringify({
    dependencies: { '@kestrova-ai/ravk-base': '1', notes: 'file:../notes', calendar: '^1.0.0' },
    ravk: { profile: { bundles: ['@kestrova-ai/ravk-web-app', '@team/board', 'calendar'] } },
  }),
  [`web/${PROFILE}/cordis.patch.yml`]: '- id: a\n  config: !!js  f()\n',
  [`web/${PROFILE}/node_modules/notes/lib/index.js`]: 'notes',
  [`web/${PROFILE}/node_modules/calendar/package.json`]: '{}',
  [`web/${PROFILE}/node_modules/calendar/index.js`]: 'calendar',
  [`web/${PROFILE}/node_modules/@team/board/index.js`]: 'board',
};

function prepare(t: TestContext, files: Readonly<Record<string, string>> = {}) {
  const folder = folderWith(t, { ...WEB_FILES, ...files });
  const at = (path: string) => join(folder, path);
  const lines: string[] = [];
  return {
    folder,
    at,
    lines,
    read: (path: string) => readText(folder, path),
    offered: () => shouldOfferWebHomeImport(at('harness'), at('web')),
    run: (options: Partial<WebHomeImportOptions> = {}) =>
      importWebHome({
        source: at('web'),
        dest: at('harness'),
        onProgress: (line) => lines.push(line),
        ...options,
      }),
  };
}

test('imports what the user has created, once, and leaves the web home unchanged', async (t) => {
  const { folder, at, lines, read, offered, run } = prepare(t);
  const before = fingerprint(at('web'));
  assert.deepEqual(await previewWebHome(at('web')), {
    sessionCount: 1,
    workspaceCount: 0,
    presetCount: 0,
    plugins: ['@team/board', 'calendar', 'notes'],
    hasCredentials: true,
  });
  assert.equal(await offered(), true);
  await run();

  assert.deepEqual(fingerprint(at('web')), before);
  assert.deepEqual(readdirSync(folder).sort(), ['harness', 'web']);
  assert.deepEqual(filesIn(at('harness')), [
    '.credentials.yaml',
    '.web-import-decision.json',
    `${PROFILE}/cordis.patch.yml`,
    `${PROFILE}/node_modules/@team/board/index.js`,
    `${PROFILE}/node_modules/calendar/package.json`,
    `${PROFILE}/node_modules/notes/lib/index.js`,
    `${PROFILE}/package.json`,
    `${PROFILE}/pnpm-workspace.yaml`,
    'sessions/one/messages.jsonl',
    'settings.yaml',
  ]);
  const settings = '# mine\nllm-pi-ai: { providers: { zavro-gateway: { a: 1 } } }\n';
  assert.equal(read('harness/settings.yaml'), settings);
  assert.equal(read(`harness/${PROFILE}/cordis.patch.yml`), '- id: a\n  config: !!js  f()\n');
  assert.match(read(DECISION), /^\{"decision":"imported","source":"[^"]+","at":"[^"]+Z"\}\n$/);
  assert.equal(statSync(at('harness/.credentials.yaml')).mode & 0o777, 0o600);
  assert.equal(statSync(at('harness')).mode & 0o777, 0o700);
  assert.ok(lines.includes('settings.yaml: not imported: openai'));
  assert.equal(lines.at(-1), 'imported');

  assert.equal(await offered(), false);
  await assert.rejects(run(), /^Error: desktop home already has user data$/);
});

test('offers the import only if it is possible', async (t) => {
  const cases: readonly (readonly [files: Readonly<Record<string, string>>, offered: boolean])[] = [
    [
      { 'harness/logs/x': '', 'harness/sessions/.index': '', [`harness/${PROFILE}/.npmrc`]: '' },
      true,
    ],
    [{ [DECISION]: '{"decision":"later"}' }, true],
    [{ [DECISION]: '{"decision":"imported"}' }, false],
    [{ 'harness/settings.yaml': '' }, false],
    [{ 'harness/.credentials.yaml': '' }, false],
    [{ 'harness/sessions/one/x': '' }, false],
    [{ [`harness/${PROFILE}/package.json`]: '{"dependencies":{"notes":"1"}}' }, false],
  ];
  for (const [files, expected] of cases) {
    assert.equal(await prepare(t, files).offered(), expected, JSON.stringify(files));
  }

  const { at, offered, run } = prepare(t, { 'harness.import-tmp/left': 'by a crash' });
  await writeSkipDecision(at('harness'), at('web'));
  assert.deepEqual([await offered(), existsSync(at('harness.import-tmp'))], [false, false]);
  assert.equal(await shouldOfferWebHomeImport(at('harness'), at('nowhere')), false);
  mkdirSync(at('linked'));
  symlinkSync(at('web'), at('linked/harness'));
  await assert.rejects(
    importWebHome({ source: at('web'), dest: at('linked/harness') }),
    /must be different directories$/,
  );
  await assert.rejects(run(), /already has user data$/);

  const moved = prepare(t);
  symlinkSync(moved.at('unplugged'), moved.at('harness'));
  assert.equal(await moved.offered(), false, 'the home may be full, on a disk that is not there');
});

test('keeps a replaced home that contains work of the user', async (t) => {
  const { folder, lines, read, run } = prepare(t, {
    'harness/skills/mine/SKILL.md': 'my skill',
    'harness/logs/x.log': 'x',
    [`harness/${PROFILE}/node_modules/big/index.js`]: 'x',
  });
  await run();
  const kept = readdirSync(folder).find((name) => name.startsWith('harness.import-discarded-'));
  assert.equal(read(`${kept}/skills/mine/SKILL.md`), 'my skill');
  assert.equal(existsSync(join(folder, `${kept}/${PROFILE}/node_modules`)), false);
  assert.ok(lines.some((line) => line.endsWith(join(folder, String(kept)))));

  const fresh = prepare(t, { 'harness/logs/x.log': 'x', 'harness/.desktop-bin/node': 'x' });
  await fresh.run();
  assert.deepEqual(readdirSync(fresh.folder).sort(), ['harness', 'web']);
});

test("keeps the user's settings of the app, also for a home on another disk", async (t) => {
  const settings = {
    '.desktop-browser/site-rules.json': 'no bank',
    [`${PROFILE}/desktop-storage.json`]: '{}',
  };
  const own = Object.entries({ ...settings, 'logs/x': '' });
  const { at, read, run } = prepare(
    t,
    Object.fromEntries(own.map(([path, text]) => [`disk/mine/${path}`, text])),
  );
  symlinkSync(at('disk/mine'), at('harness'));
  await run();
  assert.equal(readlinkSync(at('harness')), at('disk/mine'));
  assert.deepEqual(readdirSync(at('disk')), ['mine']);
  assert.match(read(DECISION), /imported/);
  for (const [path, text] of Object.entries(settings)) assert.equal(read(`harness/${path}`), text);

  // The app was killed after it had renamed the old home, and before the new one was in place.
  renameSync(at('disk/mine'), at('disk/mine.import-tmp'));
  recoverHome(at('harness'), () => {});
  assert.match(read(DECISION), /imported/);
});

test('requires disk space for the backup of the import, too', async (t) => {
  const { folder, run } = prepare(t, { 'web/attachments/film': 'x'.repeat(1000) });
  const before = fingerprint(folder);
  const small = await run({ freeBytes: async () => 2 ** 28 + 1999 });
  assert.ok(small.outcome === 'no-room' && small.requiredBytes >= 2 ** 28 + 2000);
  assert.deepEqual(fingerprint(folder), before);
  const { requiredBytes } = small;
  assert.equal((await run({ freeBytes: async () => requiredBytes })).outcome, 'imported');
});

test('leaves out and names what cannot be read, and imports the rest', async (t) => {
  const { folder, run, read } = prepare(t, { 'web/attachments/a': '', 'web/sessions/two/x': '' });
  const unreadable = ['web/attachments/a', 'web/sessions/two'];
  const result = await withUnreadableFiles(folder, unreadable, run);
  const leftOut = ['attachments/a', 'sessions/two'];
  assert.ok(result.outcome === 'imported');
  assert.deepEqual(result.leftOut.toSorted(), leftOut);
  assert.equal(read('harness/sessions/one/messages.jsonl'), '{}');
  for (const path of leftOut) assert.equal(existsSync(join(folder, 'harness', path)), false);
});

test('follows links, unless they lead in circles or nowhere', async (t) => {
  const { at, lines, read, run } = prepare(t, { 'elsewhere/photo': 'sea' });
  const links = {
    photos: at('elsewhere'),
    gone: 'nowhere',
    home: at('.'),
    self: '.',
    loop: 'loop',
  };
  mkdirSync(at('web/attachments'));
  for (const [name, target] of Object.entries(links))
    symlinkSync(target, at(`web/attachments/${name}`));
  execFileSync('mkfifo', [at('web/attachments/pipe')]);
  symlinkSync(at('web'), at('elsewhere/back'));
  await run();
  assert.equal(read('harness/attachments/photos/photo'), 'sea');
  assert.equal(lstatSync(at('harness/attachments/photos')).isSymbolicLink(), false);
  const skipped = lines
    .filter((line) => line.startsWith('attachments/'))
    .map((line) => line.split(':')[0]);
  assert.deepEqual(
    skipped.sort(),
    ['gone', 'home', 'loop', 'photos/back', 'pipe', 'self'].map((name) => `attachments/${name}`),
  );
});

test('leaves both homes unchanged if the import fails', async (t) => {
  const climbing = (name: string) => ({
    [`web/${PROFILE}/package.json`]: JSON.stringify({ dependencies: { [name]: 'file:x' } }),
  });
  for (const name of ['../../../skills', '../../../../elsewhere']) {
    const { folder, run } = prepare(t, {
      ...climbing(name),
      'web/skills/x': '',
      'elsewhere/x': '',
      'harness/logs/x': '',
    });
    const before = fingerprint(folder);
    await assert.rejects(run(), /^Error: copy destination escaped the desktop home$/);
    assert.deepEqual(fingerprint(folder), before);
  }

  const { folder, at, run, offered } = prepare(t, { 'harness.import-tmp/left': 'by a crash' });
  await assert.rejects(run({ signal: AbortSignal.abort() }), { name: 'AbortError' });
  assert.deepEqual(readdirSync(folder), ['web']);

  // The user starts to work in the desktop home during the copy.
  const started = importWebHome({
    source: at('web'),
    dest: at('harness'),
    onProgress: () => writeFiles(folder, { 'harness/settings.yaml': 'new' }),
  });
  await assert.rejects(started, /^Error: desktop home became used while copying$/);
  assert.equal(readText(folder, 'harness/settings.yaml'), 'new');
  assert.equal(await offered(), false);
});

test('counts workspaces in every format that the harness has used', () => {
  const today = {
    unit: { name: 'workspace', version: 1 },
    tables: { workspaces: { a: { path: '/a' } } },
  };
  const cases: readonly (readonly [value: unknown, count: number])[] = [
    [today, 1],
    [{ ...today, tables: { workspaces: {} } }, 0],
    [[1, 2, 3], 3],
    [{ workspaces: [1, 2] }, 2],
    [{ a: { path: '/a' }, b: { path: '/b' }, version: 3 }, 2],
    [{ a: 1, b: 2, _meta: 3, version: 4 }, 2],
    ['text', 0],
    [null, 0],
  ];
  for (const [value, count] of cases) assert.equal(countWorkspaceValue(value), count);
});

function filesIn(folder: string): readonly string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .sort();
}

/** Returns names, times, modes and contents of all files. */
function fingerprint(folder: string): readonly string[] {
  return filesIn(folder).map((path) => {
    const { mtimeMs, mode } = statSync(join(folder, path));
    return [path, mtimeMs, mode, readText(folder, path)].join(' ');
  });
}
