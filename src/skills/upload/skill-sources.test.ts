import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith, writeFiles } from '../../../tests/support/folder.ts';
import { readSkillPackage } from './skill-package.ts';
import { createSkillSources } from './skill-sources.ts';

const skillMd = (name: string, description = 'What it does') =>
  `---\nname: ${name}\ndescription: ${description}\n---\n# ${name}\n`;
const GOOD = { 'SKILL.md': skillMd('price-list'), 'references/a.md': 'a' };
const KIB = 1024;

test('refuses skills that the market or a colleague’s computer would refuse', async (t) => {
  const many = Array.from({ length: 49 }, (_, number) => [`assets/${number}.txt`, ''] as const);
  const large = Array.from(
    { length: 6 },
    (_, number) => [`assets/${number}.txt`, 'x'.repeat(900 * KIB)] as const,
  );
  const cases: readonly (readonly [Readonly<Record<string, string>>, string, string?])[] = [
    [GOOD, 'ok'],
    [{ ...GOOD, '.DS_Store': '', '__MACOSX/x': '', '.git/HEAD': '', 'assets/Thumbs.db': '' }, 'ok'],
    [{ ...GOOD, 'notes.md': '' }, 'package-layout', 'notes.md'],
    [{ ...GOOD, 'docs/a.md': '' }, 'package-layout', 'docs/'],
    [{ 'SKILL.md': skillMd('a'), ...Object.fromEntries(many) }, 'ok'],
    // Windows cannot store these, so a colleague there could not install the skill.
    [{ ...GOOD, 'assets/Which price?.md': '' }, 'package-layout', 'assets/Which price?.md'],
    [{ ...GOOD, 'assets/A.md': '', 'assets/a.md': '' }, 'package-layout', 'assets/a.md'],
    [{ ...GOOD, ...Object.fromEntries(many) }, 'package-too-many-files'],
    [{ ...GOOD, 'assets/a': 'x'.repeat(KIB * KIB + 1) }, 'package-file-too-large', 'assets/a'],
    [{ ...GOOD, ...Object.fromEntries(large) }, 'package-too-large'],
    [{ 'references/a.md': 'a' }, 'package-frontmatter'],
    [{ 'SKILL.md': skillMd('Price-list') }, 'package-frontmatter'],
    [{ 'SKILL.md': skillMd('a'.repeat(64)) }, 'ok'],
    [{ 'SKILL.md': skillMd('a'.repeat(65)) }, 'package-frontmatter'],
    [{ 'SKILL.md': skillMd('price-list', '"  "') }, 'package-frontmatter'],
  ];
  for (const [files, expected, detail] of cases) {
    const read = await readSkillPackage(folderWith(t, files));
    const found = read.kind === 'ok' ? ['ok', undefined] : [read.reason, read.detail];
    assert.deepEqual(found, [expected, detail]);
  }
  const linked = folderWith(t, GOOD);
  symlinkSync('/dev/zero', join(linked, 'references/zero'));
  const refused = { kind: 'invalid', reason: 'package-layout', detail: 'references/zero' };
  assert.deepEqual(await readSkillPackage(linked), refused);
});

test('prefers own skills to market skills, and these to built-in skills', async (t) => {
  const home = folderWith(t, {
    'market/SKILL.md': skillMd('shared'),
    'both/SKILL.md': skillMd('own'),
  });
  writeFiles(join(home, 'skills', 'any-folder'), { 'SKILL.md': skillMd('own') });
  writeFiles(join(home, 'skills', '.hidden'), { 'SKILL.md': skillMd('hidden') });
  // A cloned project may contain such a link. Reading it would never end.
  mkdirSync(join(home, 'skills', 'endless'));
  symlinkSync('/dev/zero', join(home, 'skills', 'endless', 'SKILL.md'));
  const record = (name: string) => ({
    skillId: name,
    displayName: name,
    contentHash: 'f'.repeat(64),
    managedDirectory: join(home, name),
    installedAt: '',
  });
  const sources = createSkillSources({
    ownRoot: join(home, 'skills'),
    store: { list: async () => [record('market'), record('both')] },
    log: () => {},
  });
  const names = ['own', 'shared', 'constructor', 'hidden'];
  const resolved = await sources.resolve(names, ['shared', 'constructor']);
  assert.deepEqual(
    names.map((name) => resolved.get(name)?.kind),
    ['own', 'market', 'builtin', 'missing'],
  );
});
