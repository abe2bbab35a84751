import assert from 'node:assert/strict';
import { test } from 'node:test';
import { archiveOf, HOSTILE_ARCHIVES, skillMd } from '../../../tests/support/archives.ts';
import { packZip, STORED } from '../../common/zip.ts';
import { SkillArchiveError } from './archive-error.ts';
import { type SkillFile, skillContentHash } from './content-hash.ts';
import { readFrontmatter } from './frontmatter.ts';
import { readSkillArchive } from './read-skill-archive.ts';
import { storedZip, storedZipSize } from './stored-zip.ts';

const file = (path: string, text: string): SkillFile => ({ path, content: Buffer.from(text) });

function refusalOf(archive: Uint8Array, untrusted: boolean): string {
  try {
    readSkillArchive(archive, untrusted);
  } catch (error) {
    assert(error instanceof SkillArchiveError);
    return error.reason;
  }
  return 'accepted';
}

test('reads skills that were packed on macOS and Windows', async () => {
  const archive = await archiveOf(
    ['__MACOSX/weather/._SKILL.md', Buffer.from([0, 255])],
    ['weather/', ''],
    // Some programs on Windows write folders like this.
    ['weather\\assets\\', ''],
    ['weather/SKILL.md', `\ufeff${skillMd('weather')}`],
    ['weather/references/.DS_Store', Buffer.from([0, 255])],
    ['weather\\assets\\Thumbs.db', Buffer.from([0, 255])],
    ['weather/.git/index', Buffer.from([0, 255])],
    // The full-width letter becomes an ordinary one.
    ['weather/references/.ｇit/config', '[core]'],
    ['weather/references\\what?.md', 'rain'],
    // "资料.md", as Windows packs it in Chinese.
    [
      'weather/references/material.md',
      'sun',
      {
        encodeText: () => Buffer.from('weather/references/\xd7\xca\xc1\xcf.md', 'latin1'),
      },
    ],
  );
  const files = readSkillArchive(archive, true);
  assert.deepEqual(
    files.map(({ path, content }) => [path, String(content)]),
    [
      ['SKILL.md', skillMd('weather')],
      ['references/what_.md', 'rain'],
      ['references/资料.md', 'sun'],
    ],
  );
});

test('leaves out the repositories in skills of the market', async () => {
  const archive = await archiveOf(['SKILL.md', skillMd()], ['references/.git/config', '[core]']);
  assert.deepEqual(
    readSkillArchive(archive).map(({ path }) => path),
    ['SKILL.md'],
  );
});

test('refuses invalid skills with the first reason', async () => {
  const good = ['SKILL.md', skillMd()] as const;
  const cut = (await archiveOf(good, ['references/a.md', 'x'])).subarray(20);
  const wrong = { name: 'SKILL.md', method: STORED, packed: Buffer.from(skillMd()) } as const;
  const size = wrong.packed.length;
  const cases: readonly (readonly [reason: string, archive: Uint8Array, trusted?: string])[] = [
    ['archive-corrupt', Buffer.from('no archive at all, but long enough')],
    ['archive-corrupt', cut],
    ['archive-corrupt', packZip([{ ...wrong, size: size + 1, crc32: 0 }])],
    ['checksum-mismatch', packZip([{ ...wrong, size, crc32: 1 }]), 'accepted'],
    ['missing-skill-md', await archiveOf(['__MACOSX/x', 'x']), 'resource-path'],
    ['missing-skill-md', await archiveOf(['references/a.md', 'x'])],
    ['resource-path', await archiveOf(good, ['README.md', 'x'])],
    [
      'duplicate-path',
      await archiveOf(good, ['references/a.md', 'x'], ['references\\a.md', 'y']),
      'unsafe-path',
    ],
    ['invalid-encoding', await archiveOf(good, ['assets/x', Buffer.from([255])]), 'accepted'],
    ['invalid-encoding', await archiveOf(['SKILL.md', Buffer.from([255])])],
    ['missing-frontmatter', await archiveOf(['SKILL.md', '# No frontmatter'])],
    ['invalid-yaml', await archiveOf(['SKILL.md', '---\n---\n'])],
    ['invalid-name', await archiveOf(['SKILL.md', skillMd('Weekly--Report')])],
    ['name-too-long', await archiveOf(['SKILL.md', skillMd('a'.repeat(81))]), 'accepted'],
    ['missing-description', await archiveOf(['SKILL.md', skillMd('x', '')])],
    [
      'description-too-long',
      await archiveOf(['SKILL.md', skillMd('x', `description: ${'d'.repeat(301)}\n`)]),
      'accepted',
    ],
    [
      'too-many-files',
      await archiveOf(good, ...Array.from({ length: 50 }, (_, n) => [`assets/${n}`, ''] as const)),
      'accepted',
    ],
    [
      'file-too-large',
      await archiveOf(good, ['assets/x', 'x'.repeat(1024 * 1024 + 1)]),
      'accepted',
    ],
    [
      'expanded-too-large',
      await archiveOf(
        good,
        ...Array.from({ length: 5 }, (_, n) => [`assets/${n}`, 'x'.repeat(1024 * 1024)] as const),
      ),
      'accepted',
    ],
  ];
  for (const [reason, archive, trusted = reason] of cases) {
    assert.equal(refusalOf(archive, true), reason);
    assert.equal(refusalOf(archive, false), trusted, `${reason} in a bundle of the market`);
  }
});

test('unpacks no more than the declared size, even for the market', async () => {
  const bomb = HOSTILE_ARCHIVES.find(([what]) => what.includes('1 GiB'));
  assert(bomb);
  const archive = await bomb[2]();
  const before = process.memoryUsage().rss;
  assert.equal(refusalOf(archive, false), 'archive-corrupt');
  assert(process.memoryUsage().rss - before < 100 * 1024 * 1024);
});

test('returns the same hash in any order and with a byte-order mark', () => {
  const hash = 'bea0a5b13898b07f3c69906dd4546fcca4b8546f063fcc317c9e7d3c628c3006';
  const skill = file('SKILL.md', 'abc');
  assert.equal(skillContentHash([skill, file('references/a.md', 'x')]), hash);
  assert.equal(skillContentHash([file('references/a.md', '\ufeffx'), skill]), hash);
  assert.throws(() => skillContentHash([{ path: 'SKILL.md', content: Buffer.from([255]) }]));
});

test('packs files that can be read again, up to the limit of the format', () => {
  assert.equal(storedZip([file('SKILL.md', 'abc')])?.length, 117);
  const files = [file('SKILL.md', skillMd()), file('references/资料.md', '')];
  const archive = storedZip(files);
  assert(archive);
  assert.equal(archive.length, storedZipSize(files));
  for (const untrusted of [true, false]) {
    const read = readSkillArchive(archive, untrusted);
    assert.deepEqual(
      read.map(({ path, content }) => file(path, String(content))),
      files,
    );
  }
  assert.equal(
    storedZip(Array.from({ length: 65_536 }, (_, n) => file(`assets/${n}`, ''))),
    undefined,
  );
});

test('reads the frontmatter of a skill, and tells where it is invalid', () => {
  const cases: readonly (readonly [text: string, frontmatter: unknown])[] = [
    ['---\r\nname: a\r\ndescription: "b"\r\n---', { kind: 'read', name: 'a', description: 'b' }],
    ['---\nname: 7\n? [[a]]\n: x\n---\n', { kind: 'read', name: 7, description: undefined }],
    ['\ufeff---\nname: a\n---\n', { kind: 'missing' }],
    ['---\nname: a\n', { kind: 'missing' }],
    ['---', { kind: 'missing' }],
    [
      '---\nname: a\nname: b\n---\n',
      {
        kind: 'invalid',
        message: 'SKILL.md frontmatter is invalid YAML at line 2, column 1.',
      },
    ],
    [
      '---\n- name\n---\n',
      { kind: 'invalid', message: 'SKILL.md frontmatter must be a YAML mapping.' },
    ],
    [
      `---\nname: ${'a'.repeat(16 * 1024)}\n---\n`,
      { kind: 'invalid', message: 'SKILL.md frontmatter is invalid YAML.' },
    ],
  ];
  for (const [text, frontmatter] of cases) assert.deepEqual(readFrontmatter(text), frontmatter);
});
