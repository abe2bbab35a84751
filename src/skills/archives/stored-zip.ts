import { crc32 } from 'node:zlib';
import { packZip, STORED } from '../../common/zip.ts';
import type { SkillFile } from './content-hash.ts';

const MAX_FILES = 0xffff;
const MAX_PATH_BYTES = 0xffff;
const MAX_BYTES = 0xffffffff;

/** Size of both headers of a file, without its path. */
const HEADER_BYTES = 76;
const END_BYTES = 22;

/** Returns the exact size of the archive that `storedZip` would create. */
export function storedZipSize(files: readonly SkillFile[]): number {
  return files.reduce(
    (size, { path, content }) => size + HEADER_BYTES + 2 * Buffer.byteLength(path) + content.length,
    END_BYTES,
  );
}

/** Creates a ZIP archive without compression. Returns undefined if the files exceed its limits. */
export function storedZip(files: readonly SkillFile[]): Buffer | undefined {
  const fits =
    files.length <= MAX_FILES &&
    files.every(({ path }) => Buffer.byteLength(path) <= MAX_PATH_BYTES) &&
    storedZipSize(files) <= MAX_BYTES;
  if (!fits) return undefined;
  return packZip(
    files.map(({ path, content }) => ({
      name: path,
      method: STORED,
      packed: content,
      size: content.length,
      crc32: crc32(content),
    })),
  );
}
