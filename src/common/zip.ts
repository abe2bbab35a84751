/** The three kinds of header in an archive, each by the number it begins with. */
export const FILE_HEADER = 0x04034b50;
export const DIRECTORY_HEADER = 0x02014b50;
export const END_OF_DIRECTORY = 0x06054b50;

/** How the content of an entry is packed. */
export const STORED = 0;
export const DEFLATED = 8;

export interface PackedEntry {
  /** With "/" between folders. */
  readonly name: string;
  readonly method: typeof STORED | typeof DEFLATED;
  readonly packed: Uint8Array;
  /** Both of the content itself. */
  readonly size: number;
  readonly crc32: number;
}

const VERSION = 20;
const UTF8_NAMES = 0x0800;
const FIRST_YEAR = 1980;

/**
 * A ZIP archive, in memory as a whole. It holds at most 65,535 entries and 4 GiB, and whoever may
 * have more looks before. Without a date its entries have none.
 */
export function packZip(entries: readonly PackedEntry[], modified?: Date): Buffer {
  const { date, time } = modified ? dosDateTime(modified) : { date: 0, time: 0 };
  const files: Uint8Array[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { method, packed, size, crc32, ...entry } of entries) {
    const name = Buffer.from(entry.name);
    // What the header of a file and its line in the directory have in common.
    const facts = Buffer.concat([
      numbers16(VERSION, UTF8_NAMES, method, time, date),
      numbers32(crc32, packed.length, size),
      numbers16(name.length, 0),
    ]);
    const header = Buffer.concat([numbers32(FILE_HEADER), facts, name]);
    files.push(header, packed);
    directory.push(
      numbers32(DIRECTORY_HEADER),
      numbers16(VERSION),
      facts,
      // Comment length, disk and internal attributes, then the external ones.
      numbers16(0, 0, 0),
      numbers32(0, offset),
      name,
    );
    offset += header.length + packed.length;
  }
  const directorySize = directory.reduce((size, part) => size + part.length, 0);
  const end = [
    numbers32(END_OF_DIRECTORY),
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
