import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';
import { DEFLATED, type PackedEntry, packZip } from '../../common/zip.ts';

export interface ZipEntry {
  /** Path in the archive, with "/" between folders. */
  readonly name: string;
  readonly text: string;
}

const compress = promisify(deflateRaw);

/** Creates a ZIP archive in memory, so it is only for small texts. */
export async function createZip(entries: readonly ZipEntry[], modified: Date): Promise<Buffer> {
  const packed: PackedEntry[] = [];
  for (const { name, text } of entries) {
    const content = Buffer.from(text);
    packed.push({
      name,
      method: DEFLATED,
      packed: await compress(content),
      size: content.length,
      crc32: crc32(content),
    });
  }
  return packZip(packed, modified);
}
