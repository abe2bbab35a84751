import { crc32, inflateRawSync } from 'node:zlib';
import {
  DEFLATED,
  DIRECTORY_HEADER,
  END_OF_DIRECTORY,
  FILE_HEADER,
  STORED,
} from '../../common/zip.ts';
import { SkillArchiveError } from './archive-error.ts';
import type { SkillFile } from './content-hash.ts';
import { decodeUtf8 } from './decode-utf8.ts';
import { SKILL_FILE, SKILL_UPLOAD_LIMITS } from './limits.ts';

export interface ZipEntry extends SkillFile {
  readonly isDirectory: boolean;
}

/** An entry of the central directory. The header before each file may differ, and is ignored. */
interface DirectoryEntry {
  readonly name: Buffer;
  readonly flags: number;
  readonly method: number;
  readonly crc32: number;
  readonly packedSize: number;
  readonly size: number;
  readonly attributes: number;
  /** Position of the file's own header. */
  readonly offset: number;
  /** Position of the next entry in the central directory. */
  readonly next: number;
}

const END_BYTES = 22;
const MAX_COMMENT_BYTES = 0xffff;
const DIRECTORY_ENTRY_BYTES = 46;
const FILE_HEADER_BYTES = 30;

/** These values mean that the real number is in a ZIP64 record, which is not supported. */
const ZIP64_COUNT = 0xffff;
const ZIP64_NUMBER = 0xffffffff;

const ENCRYPTED = 1;
const FILE_TYPE = 0xf000;
const SYMBOLIC_LINK = 0xa000;

/**
 * Reads all entries of a ZIP archive. With `untrustedLocal`, checks the limits before it unpacks each
 * entry, and leaves out folders. A damaged archive can also cause errors of `Buffer` and zlib.
 */
export function readZipEntries(bundle: Uint8Array, untrustedLocal = false): readonly ZipEntry[] {
  const zip = Buffer.from(bundle.buffer, bundle.byteOffset, bundle.byteLength);
  if (untrustedLocal && zip.length > SKILL_UPLOAD_LIMITS.zipBytes) {
    throw new SkillArchiveError('zip-too-large', 'Skill ZIP is too large.');
  }
  const end = findEndOfCentralDirectory(zip);
  const count = zip.readUInt16LE(end + 10);
  let next = zip.readUInt32LE(end + 16);
  if (untrustedLocal) {
    const disks = zip.readUInt32LE(end + 4);
    if (count === ZIP64_COUNT || next === ZIP64_NUMBER || disks !== 0) {
      throw new SkillArchiveError('unsupported-zip', 'ZIP64 and split ZIPs are unsupported.');
    }
    if (count > SKILL_UPLOAD_LIMITS.entries) {
      throw new SkillArchiveError('too-many-entries', 'Skill ZIP has too many entries.');
    }
  }

  const entries: ZipEntry[] = [];
  let total = 0;
  for (let index = 0; index < count; index += 1) {
    const entry = readDirectoryEntry(zip, next);
    next = entry.next;
    const path = untrustedLocal ? decodeUploadedName(entry.name) : entry.name.toString();
    const isDirectory = (untrustedLocal ? /[/\\]$/ : /\/$/).test(path);
    if (untrustedLocal && isDirectory) continue;
    if (entry.flags & ENCRYPTED) {
      const message = 'Encrypted Skill ZIP entries are not supported.';
      throw new SkillArchiveError('encrypted-zip', message, path);
    }
    if (((entry.attributes >>> 16) & FILE_TYPE) === SYMBOLIC_LINK) {
      const message = 'Skill ZIP may not contain symbolic links.';
      throw new SkillArchiveError('symbolic-link', message, path);
    }
    if (untrustedLocal) {
      total += entry.size;
      assertWithinLimits(entry, path, total);
    }
    const content = readZipContent(zip, entry);
    if (untrustedLocal && crc32(content) !== entry.crc32) {
      throw new SkillArchiveError('checksum-mismatch', 'ZIP checksum mismatch.', path);
    }
    entries.push({ path, isDirectory, content });
  }
  return entries;
}

/** Searches from the end of the file, because a comment may follow the record. */
function findEndOfCentralDirectory(zip: Buffer): number {
  const first = Math.max(0, zip.length - END_BYTES - MAX_COMMENT_BYTES);
  for (let at = zip.length - END_BYTES; at >= first; at -= 1) {
    if (zip.readUInt32LE(at) === END_OF_DIRECTORY) return at;
  }
  throw new SkillArchiveError('archive-corrupt', 'Skill bundle is not a ZIP archive.');
}

function readDirectoryEntry(zip: Buffer, at: number): DirectoryEntry {
  if (zip.readUInt32LE(at) !== DIRECTORY_HEADER) {
    throw new SkillArchiveError('archive-corrupt', 'Skill ZIP central directory is invalid.');
  }
  const nameStart = at + DIRECTORY_ENTRY_BYTES;
  const nameEnd = nameStart + zip.readUInt16LE(at + 28);
  const next = nameEnd + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  if (next > zip.length) {
    throw new SkillArchiveError('archive-corrupt', 'Truncated ZIP directory.');
  }
  return {
    name: zip.subarray(nameStart, nameEnd),
    flags: zip.readUInt16LE(at + 8),
    method: zip.readUInt16LE(at + 10),
    crc32: zip.readUInt32LE(at + 16),
    packedSize: zip.readUInt32LE(at + 20),
    size: zip.readUInt32LE(at + 24),
    attributes: zip.readUInt32LE(at + 38),
    offset: zip.readUInt32LE(at + 42),
    next,
  };
}

/** Windows writes Chinese names in GBK without marking the encoding. */
function decodeUploadedName(name: Buffer): string {
  try {
    return decodeUtf8(name);
  } catch {
    return new TextDecoder('gbk').decode(name);
  }
}

function assertWithinLimits(
  { size, packedSize }: DirectoryEntry,
  path: string,
  total: number,
): void {
  if (size === ZIP64_NUMBER || packedSize === ZIP64_NUMBER) {
    throw new SkillArchiveError('unsupported-zip', 'ZIP64 is unsupported.', path);
  }
  if (size > SKILL_UPLOAD_LIMITS.fileBytes) {
    const isSkillMd = path === SKILL_FILE || path.endsWith(`/${SKILL_FILE}`);
    const reason = isSkillMd ? 'skill-md-too-large' : 'file-too-large';
    throw new SkillArchiveError(reason, 'Skill file exceeds 1 MB.', path);
  }
  if (total > SKILL_UPLOAD_LIMITS.totalBytes) {
    throw new SkillArchiveError('expanded-too-large', 'Skill ZIP expands beyond 5 MB.');
  }
}

/** Returns uncompressed content as a view of the archive, without copying it. */
function readZipContent(zip: Buffer, { offset, packedSize, size, method }: DirectoryEntry): Buffer {
  if (zip.readUInt32LE(offset) !== FILE_HEADER) {
    throw new SkillArchiveError('archive-corrupt', 'Skill ZIP local entry is invalid.');
  }
  const start =
    offset + FILE_HEADER_BYTES + zip.readUInt16LE(offset + 26) + zip.readUInt16LE(offset + 28);
  if (start + packedSize > zip.length) {
    throw new SkillArchiveError('archive-corrupt', 'Skill ZIP entry is truncated.');
  }
  const packed = zip.subarray(start, start + packedSize);
  const content = unpack(packed, method, size);
  if (content.length !== size) {
    const message = 'Skill ZIP entry has an invalid uncompressed size.';
    throw new SkillArchiveError('archive-corrupt', message);
  }
  return content;
}

function unpack(packed: Buffer, method: number, size: number): Buffer {
  if (method === STORED) return packed;
  // A few bytes can unpack to gigabytes, so the declared size is the limit. zlib does not accept 0.
  if (method === DEFLATED) return inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });
  const message = `Skill ZIP compression method ${method} is not supported.`;
  throw new SkillArchiveError('unsupported-compression', message);
}
