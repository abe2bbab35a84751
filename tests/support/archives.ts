import { constants, deflateRawSync } from 'node:zlib';
import {
  configure,
  TextWriter,
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipReader,
  ZipWriter,
  type ZipWriterAddDataOptions,
} from '@zip.js/zip.js';

configure({ useWebWorkers: false });

type ArchiveFile = readonly [
  name: string,
  content: string | Uint8Array,
  options?: ZipWriterAddDataOptions,
];

/** Creates a ZIP archive with an independent library, as other programs would. */
export async function archiveOf(...files: readonly ArchiveFile[]): Promise<Buffer> {
  const writer = new ZipWriter(new Uint8ArrayWriter());
  for (const [name, content, options] of files) {
    const reader = new Uint8ArrayReader(Buffer.from(content));
    await writer.add(name, name.endsWith('/') ? undefined : reader, options);
  }
  return Buffer.from(await writer.close());
}

/** Unpacks a ZIP archive with an independent library. Returns its text files in their order. */
export async function unpackArchive(
  archive: Uint8Array,
): Promise<readonly { readonly name: string; readonly date: Date; readonly text: string }[]> {
  const reader = new ZipReader(new Uint8ArrayReader(archive));
  const files = (await reader.getEntries()).filter((entry) => !entry.directory);
  return Promise.all(
    files.map(async (file) => ({
      name: file.filename,
      date: file.lastModDate,
      text: await file.getData(new TextWriter()),
    })),
  );
}

export function skillMd(name = 'weekly-report', rest = 'description: Writes the weekly report\n') {
  return `---\nname: ${name}\n${rest}---\n# ${name}\n`;
}

const good: ArchiveFile = ['SKILL.md', skillMd()];
const MIB = 1024 * 1024;

/** Archives that must be refused, with the reason that the app returns. */
export const HOSTILE_ARCHIVES: readonly (readonly [
  description: string,
  reason: string,
  archive: () => Promise<Buffer>,
])[] = [
  ['a path that leads out', 'unsafe-path', () => archiveOf(good, ['../x', 'x'])],
  [
    'a symbolic link',
    'symbolic-link',
    () => archiveOf(good, ['references/passwd', '/etc/passwd', { unixMode: 0o120777 }]),
  ],
  [
    'an encrypted file',
    'encrypted-zip',
    () => archiveOf(good, ['references/a.md', 'secret', { password: 'x', zipCrypto: true }]),
  ],
  ['a file of 10 bytes that unpacks to 1 GiB', 'archive-corrupt', bomb],
  [
    'a name that Windows keeps for itself',
    'unsafe-path',
    () => archiveOf(good, ['scripts/con.py', 'x']),
  ],
  [
    'two names that differ only in case',
    'duplicate-path',
    () => archiveOf(good, ['references/A.md', 'x'], ['references/a.md', 'y']),
  ],
  [
    '201 entries',
    'too-many-entries',
    () =>
      archiveOf(
        good,
        ...Array.from({ length: 200 }, (_, index): ArchiveFile => [`references/${index}/`, '']),
      ),
  ],
  ['5 MiB and one byte', 'zip-too-large', async () => Buffer.alloc(5 * MIB + 1)],
  [
    'frontmatter that takes minutes to read',
    'invalid-yaml',
    () => archiveOf(['SKILL.md', skillMd('slow', manyKeys(MIB - 1024))]),
  ],
];

function manyKeys(length: number): string {
  const keys = Array.from({ length: length / 8 }, (_, index) => `${index}: 1\n`);
  return `description: Slow\n${keys.join('').slice(0, length)}\n`;
}

/** Creates an archive that declares a size of 10 bytes and unpacks to 1 GiB. */
async function bomb(): Promise<Buffer> {
  const zeros = deflateRawSync(Buffer.alloc(64 * MIB), { finishFlush: constants.Z_SYNC_FLUSH });
  // After a sync flush, each piece ends on a whole byte, so that the next one can follow.
  const packed = Buffer.concat([...Array.from({ length: 16 }, () => zeros), deflateRawSync('')]);
  const archive = await archiveOf(good, ['references/a.md', packed, { level: 0 }]);
  const entry = archive.indexOf('references/a.md', archive.lastIndexOf('SKILL.md')) - 46;
  archive.writeUInt16LE(8, entry + 10);
  archive.writeUInt32LE(10, entry + 24);
  return archive;
}
