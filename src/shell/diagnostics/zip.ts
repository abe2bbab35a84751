import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';

export interface ZipEntry {
  /** With "/" between folders. */
  readonly name: string;
  readonly text: string;
}

const VERSION = 20;
const UTF8_NAMES = 0x0800;
const DEFLATE = 8;
const FIRST_YEAR = 1980;

const compress = promisify(deflateRaw);

/** A ZIP archive of texts. All of it stands in memory, so it is for small ones. */
export async function createZip(entries: readonly ZipEntry[], modified: Date): Promise<Buffer> {
  const { date, time } = dosDateTime(modified);
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const entry of entries) {
    const name = Buffer.from(entry.name);
    const content = Buffer.from(entry.text);
    const compressed = await compress(content);
    // What the header of a file and its line in the directory have in common.
    const facts = Buffer.concat([
      numbers16(VERSION, UTF8_NAMES, DEFLATE, time, date),
      numbers32(crc32(content), compressed.length, content.length),
      numbers16(name.length, 0),
    ]);
    const file = Buffer.concat([numbers32(0x04034b50), facts, name, compressed]);
    files.push(file);
    directory.push(
      numbers32(0x02014b50),
      numbers16(VERSION),
      facts,
      // Comment length, disk and internal attributes, then the external ones.
      numbers16(0, 0, 0),
      numbers32(0, offset),
      name,
    );
    offset += file.length;
  }
  const directorySize = directory.reduce((size, part) => size + part.length, 0);
  const end = [
    numbers32(0x06054b50),
    numbers16(0, 0, entries.length, entries.length),
    numbers32(directorySize, offset),
    numbers16(0),
  ];
  return Buffer.concat([...files, ...directory, ...end]);
}

/** In local time, with seconds in steps of two. */
function dosDateTime(moment: Date): { readonly date: number; readonly time: number } {
  const years = Math.max(0, moment.getFullYear() - FIRST_YEAR);
  return {
    date: years * 512 + (moment.getMonth() + 1) * 32 + moment.getDate(),
    time: moment.getHours() * 2048 + moment.getMinutes() * 32 + Math.floor(moment.getSeconds() / 2),
  };
}

function numbers16(...values: readonly number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 2);
  for (const [index, value] of values.entries()) bytes.writeUInt16LE(value, index * 2);
  return bytes;
}

function numbers32(...values: readonly number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  for (const [index, value] of values.entries()) bytes.writeUInt32LE(value, index * 4);
  return bytes;
}
