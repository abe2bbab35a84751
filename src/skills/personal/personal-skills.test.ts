import assert from 'node:assert/strict';
import { linkSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { archiveOf, HOSTILE_ARCHIVES, skillMd } from '../../../tests/support/archives.ts';
import { folderWith } from '../../../tests/support/folder.ts';
import { LocalSkillPackageReader } from './package-reader.ts';
import { previewWithTimeout, skillMarkdownPreview } from './preview.ts';
import { LocalSkillStore } from './store.ts';

const description = 'Writes the weekly report';

test('imports a skill once, under the name in its frontmatter', async (t) => {
  // Left by an import that was interrupted when the app ended.
  const home = folderWith(t, { '.skill-import-1/SKILL.md': 'half' });
  const store = new LocalSkillStore(home, () => {});
  assert.deepEqual(await store.list(), []);
  const archive = await archiveOf(
    ['Download/SKILL.md', `\ufeff${skillMd()}`],
    ['Download/scripts/run.py', 'print(1)'],
  );
  const skill = { name: 'weekly-report', description };
  assert.deepEqual(await Promise.all([store.import(archive), store.import(archive)]), [
    { kind: 'ok', value: skill },
    { kind: 'conflict' },
  ]);
  assert.deepEqual(await store.list(), [skill]);
  assert.equal(await store.detail('weekly-report'), skillMd());
  assert.deepEqual(readdirSync(home), ['skills']);
});

test('refuses hostile archives with the reason, and leaves no files', async (t) => {
  const home = folderWith(t);
  const lines: string[] = [];
  const store = new LocalSkillStore(home, (line) => lines.push(line));
  const device = archiveOf(['SKILL.md', skillMd('com1')]);
  const blank = archiveOf(['SKILL.md', skillMd('blank', 'description: "  "\n')]);
  for (const [what, reason, archive] of [
    ...HOSTILE_ARCHIVES,
    ['a skill named as a device', 'invalid-name', () => device] as const,
    ['an empty description', 'missing-description', () => blank] as const,
  ]) {
    const result = await store.import(await archive());
    assert(result.kind === 'invalid', what);
    assert.equal(result.reason, reason, what);
    assert.equal(lines.at(-1), `[skills-local] import rejected: stage=validate reason=${reason}`);
  }
  assert.deepEqual(readdirSync(home), []);
});

test('lists only valid skills', async (t) => {
  const home = folderWith(t, {
    'skills/zebra/SKILL.md': skillMd('zebra'),
    'skills/constructor/SKILL.md': skillMd('constructor'),
    'skills/other-name/SKILL.md': skillMd('weekly-report'),
    'skills/marked/SKILL.md': `\ufeff${skillMd('marked')}`,
    'skills/large/SKILL.md': skillMd('large') + 'x'.repeat(1024 * 1024),
    'skills/empty/notes.md': '',
    'elsewhere/SKILL.md': skillMd('linked'),
  });
  symlinkSync(join(home, 'elsewhere'), join(home, 'skills/linked'));
  const store = new LocalSkillStore(home, () => {});
  assert.deepEqual(
    (await store.list()).map(({ name }) => name),
    ['constructor', 'zebra'],
  );
  await assert.rejects(store.detail('marked'), /Unknown personal Skill/);
  renameSync(join(home, 'skills'), join(home, 'moved'));
  symlinkSync(join(home, 'moved'), join(home, 'skills'));
  await assert.rejects(store.list(), /must not be a link/);
  assert.deepEqual(await store.import(await archiveOf(['SKILL.md', skillMd()])), {
    kind: 'failed',
  });
});

test('shows the files of a skill, but none outside its folder', async (t) => {
  const skill = 'skills/weather';
  const home = folderWith(t, {
    'secret.md': 'secret',
    [`${skill}/SKILL.md`]: skillMd('weather'),
    [`${skill}/references/a.md`]: '![rain_y](x.png) today',
    [`${skill}/references/long.md`]: 'x'.repeat(40 * 1024),
    [`${skill}/references/longer.md`]: 'x'.repeat(200 * 1024),
    [`${skill}/references/binary.txt`]: 'a\0b',
    [`${skill}/assets/SUN.PNG`]: 'png',
    [`${skill}/assets/sun`]: 'sun',
  });
  symlinkSync(join(home, 'secret.md'), join(home, skill, 'references/link.md'));
  symlinkSync(home, join(home, skill, 'references/home'));
  linkSync(join(home, 'secret.md'), join(home, skill, 'references/hard.md'));
  const reader = new LocalSkillPackageReader(home);

  assert.deepEqual(await reader.list('weather', ''), {
    kind: 'ok',
    value: [
      { path: 'assets', name: 'assets', meta: { kind: 'directory' } },
      { path: 'references', name: 'references', meta: { kind: 'directory' } },
      {
        path: 'SKILL.md',
        name: 'SKILL.md',
        meta: { kind: 'file', size: skillMd('weather').length },
      },
    ],
  });
  const references = await reader.list('weather', 'references');
  assert(references.kind === 'ok');
  assert.deepEqual(
    references.value.map(({ name }) => name),
    ['a.md', 'binary.txt', 'long.md', 'longer.md'],
  );

  const ok = (value: unknown) => ({ kind: 'ok', value });
  const long = 'x'.repeat(40 * 1024);
  for (const [path, expected] of [
    [
      'references/a.md',
      ok({ kind: 'text', text: '![rain_y](x.png) today', previewText: 'rain\\_y today' }),
    ],
    ['references/long.md', ok({ kind: 'text', text: long, sourceOnly: true })],
    ['references/longer.md', { kind: 'too-large' }],
    ['references/binary.txt', ok({ kind: 'unsupported' })],
    ['assets/SUN.PNG', ok({ kind: 'bytes', format: 'png', data: new Uint8Array([112, 110, 103]) })],
    ['assets/sun', ok({ kind: 'unsupported' })],
    ['assets', { kind: 'blocked' }],
    ['references/link.md', { kind: 'blocked' }],
    ['references/home/secret.md', { kind: 'blocked' }],
    ['references/hard.md', { kind: 'blocked' }],
    ['references/none.md', { kind: 'missing' }],
    ['SKILL.md/x', { kind: 'missing' }],
    ['../../secret.md', { kind: 'invalid' }],
    ['references\\a.md', { kind: 'invalid' }],
    ['references/a.md ', { kind: 'invalid' }],
    ['references/a.md::$DATA', { kind: 'invalid' }],
  ] as const) {
    assert.deepEqual(await reader.read('weather', path), expected, path);
  }
  assert.deepEqual(await reader.read('../skills/weather', 'SKILL.md'), { kind: 'invalid' });
  rmSync(join(home, skill, 'SKILL.md'));
  assert.deepEqual(await reader.list('weather', ''), { kind: 'missing' });
  mkdirSync(join(home, skill, 'SKILL.md'));
  assert.deepEqual(await reader.list('weather', ''), { kind: 'blocked' });
});

test('previews Markdown without frontmatter and images, within a time limit', () => {
  for (const [markdown, preview] of [
    ['---\r\nname: a\r\n---\r\n# A\n', '# A\n'],
    ['---\n---\n# A\n', '---\n---\n# A\n'],
    ['a ![](x) b ![c *d*][e] f\n\n[e]: y', 'a  b c d f\n\n[e]: y'],
    ['`![code](x)`', '`![code](x)`'],
  ] as const) {
    assert.equal(skillMarkdownPreview(markdown), preview);
  }
  const startedAt = performance.now();
  assert.equal(previewWithTimeout('>'.repeat(32 * 1024)), undefined);
  assert(performance.now() - startedAt < 5000);
});
