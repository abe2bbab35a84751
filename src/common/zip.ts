/** Signatures that mark the three kinds of header in a ZIP archive. */
export const FILE_HEADER = 0x04034b50;
export const DIRECTORY_HEADER = 0x02014b50;
export const END_OF_DIRECTORY = 0x06054b50;

/** Compression methods. */
export const STORED = 0;
export const DEFLATED = 8;

export interface PackedEntry {
  /** Path in the archive, with "/" between folders. */
  readonly name: string;
  readonly method: typeof STORED | typeof DEFLATED;
  readonly packed: Uint8Array;
  /** Size and checksum of the uncompressed content. */
  readonly size: number;
  readonly crc32: number;
}

const VERSION = 20;
const UTF8_NAMES = 0x0800;
const FIRST_YEAR = 1980;

/**
 * Creates a ZIP archive in memory. The format allows 65,535 entries and 4 GiB, which callers must
 * check. Without `modified`, the entries have no date.
 */
export function packZip(entries: readonly PackedEntry[], modified?: Date): Buffer {
  const { date, time } = modified ? dosDateTime(modified) : { date: 0, time: 0 };
  const files: Uint8Array[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { method, packed, size, crc32, ...entry } of entries) {
    const name = Buffer.from(entry.name);
    // Fields that a file's header shares with its entry in the directory.
    const sharedFields = Buffer.concat([
      numbers16(VERSION, UTF8_NAMES, method, time, date),
      numbers32(crc32, packed.length, size),
      numbers16(name.length, 0),
    ]);
    const header = Buffer.concat([numbers32(FILE_HEADER), sharedFields, name]);
    files.push(header, packed);
    directory.push(
      numbers32(DIRECTORY_HEADER),
      numbers16(VERSION),
      sharedFields,
      // Length of the comment, disk number and internal attributes, then the external attributes.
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

/** Returns the MS-DOS format: local time with a precision of two seconds. */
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
