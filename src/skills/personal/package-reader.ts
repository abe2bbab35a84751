import { type BigIntStats, constants } from 'node:fs';
import { lstat, open, readdir, realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorCodeOrUnknown } from '../../common/errors.ts';
import { fileExtension } from '../../common/file-names.ts';
import { isWithin, readInto } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { decodeUtf8 } from '../archives/decode-utf8.ts';
import { isSkillName, SKILL_FILE, SKILL_UPLOAD_LIMITS } from '../archives/limits.ts';
import { personalSkillsFolder } from './folder.ts';
import { previewWithTimeout } from './preview.ts';
import type {
  BinaryFormat,
  SkillPackageEntry,
  SkillPackageFailure,
  SkillPackageFile,
  SkillPackageResult,
} from './records.ts';

const MAX_BYTES = 5 * 1024 * 1024;
const MAX_TEXT_BYTES = 128 * 1024;
const MAX_MARKDOWN_BYTES = 32 * 1024;
const MAX_ENTRIES = 1000;
const MAX_PATH_LENGTH = 2000;

const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  `md txt json yaml yml toml ini cfg csv tsv py js mjs cjs ts tsx jsx css html xml svg sh ps1 sql log`
    .split(' ')
    .map((extension) => `.${extension}`),
);
const BINARY_FORMATS: ReadonlyMap<string, BinaryFormat> = new Map([
  ['.png', 'png'],
  ['.jpg', 'jpeg'],
  ['.jpeg', 'jpeg'],
  ['.gif', 'gif'],
  ['.webp', 'webp'],
  ['.pdf', 'pdf'],
  ['.xlsx', 'xlsx'],
]);

class PackageError extends Error {
  readonly code: SkillPackageFailure;

  constructor(code: SkillPackageFailure) {
    super(`Personal Skill package: ${code}`);
    this.code = code;
  }
}

interface Target {
  /** The skill's folder, with all links resolved. */
  readonly root: string;
  readonly path: string;
  readonly stats: BigIntStats;
}

/**
 * Reads the files of one of the user's own skills, but nothing outside its folder. Refuses symbolic
 * links and files with several hard links, and detects files that are replaced during the read.
 */
export class LocalSkillPackageReader {
  readonly #skillsRoot: string;

  constructor(harnessHome: string) {
    this.#skillsRoot = personalSkillsFolder(harnessHome);
  }

  /** Lists a folder. An empty path means the skill's own folder. */
  list(name: unknown, path: unknown): Promise<SkillPackageResult<readonly SkillPackageEntry[]>> {
    return toResult(() => this.#list(name, path));
  }

  read(name: unknown, path: unknown): Promise<SkillPackageResult<SkillPackageFile>> {
    return toResult(() => this.#read(name, path));
  }

  async #list(name: unknown, path: unknown): Promise<readonly SkillPackageEntry[]> {
    const folder = await this.#resolve(name, path);
    if (!folder.stats.isDirectory()) throw new PackageError('blocked');
    const names = await readdir(folder.path);
    if (names.length > MAX_ENTRIES) throw new PackageError('too-large');
    const entries: SkillPackageEntry[] = [];
    for (const entryName of names) {
      const entryPath = path === '' ? entryName : `${path}/${entryName}`;
      const target = await this.#resolve(name, entryPath).catch((error: unknown) => {
        if (error instanceof PackageError && error.code !== 'failed') return undefined;
        throw error;
      });
      if (!target) continue;
      const size = Number(target.stats.size);
      const meta = target.stats.isDirectory()
        ? ({ kind: 'directory' } as const)
        : ({ kind: 'file', size } as const);
      entries.push({ path: entryPath, name: entryName, meta });
    }
    assertSame(folder, await this.#resolve(name, path));
    return entries.toSorted(
      (left, right) =>
        left.meta.kind.localeCompare(right.meta.kind) || left.name.localeCompare(right.name),
    );
  }

  async #read(name: unknown, path: unknown): Promise<SkillPackageFile> {
    const before = await this.#resolve(name, path);
    if (!before.stats.isFile()) throw new PackageError('blocked');
    if (before.stats.size > MAX_BYTES) throw new PackageError('too-large');
    const extension = fileExtension(basename(before.path));
    const format = BINARY_FORMATS.get(extension);
    if (!format && !TEXT_EXTENSIONS.has(extension)) return { kind: 'unsupported' };

    const bytes = await readSame(before, format ? MAX_BYTES : MAX_TEXT_BYTES);
    const after = await this.#resolve(name, path);
    assertSame(before, after);
    const { size, mtimeNs } = after.stats;
    if (BigInt(bytes.length) !== size || mtimeNs !== before.stats.mtimeNs) {
      throw new PackageError('failed');
    }
    return format ? { kind: 'bytes', format, data: bytes } : textFile(bytes, extension === '.md');
  }

  /** Checks each part of the path without following links. */
  async #resolve(name: unknown, path: unknown): Promise<Target> {
    if (!isSkillName(name) || name.length > SKILL_UPLOAD_LIMITS.name) {
      throw new PackageError('invalid');
    }
    const segments = segmentsOf(path);
    const skill = join(this.#skillsRoot, name);
    if (!(await inspect(this.#skillsRoot)).isDirectory()) throw new PackageError('blocked');
    let stats = await inspect(skill);
    if (!stats.isDirectory() || !isPlainFile(await inspect(join(skill, SKILL_FILE)))) {
      throw new PackageError('blocked');
    }
    const root = await realpath(skill);
    let target = skill;
    for (const segment of segments) {
      target = join(target, segment);
      stats = await inspect(target);
      if (!stats.isDirectory() && !isPlainFile(stats)) throw new PackageError('blocked');
    }
    if (!isWithin(root, await realpath(target))) throw new PackageError('blocked');
    return { root, path: target, stats };
  }
}

async function toResult<Value>(work: () => Promise<Value>): Promise<SkillPackageResult<Value>> {
  try {
    return { kind: 'ok', value: await work() };
  } catch (error) {
    return { kind: error instanceof PackageError ? error.code : 'failed' };
  }
}

/** Splits a path. Throws if it could lead out of the skill's folder on any operating system. */
function segmentsOf(path: unknown): readonly string[] {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no name has control characters.
  const isPath = isText(path) && path.length <= MAX_PATH_LENGTH && !/[\\:\0-\x1f]/.test(path);
  if (!isPath) throw new PackageError('invalid');
  if (path === '') return [];
  const segments = path.split('/');
  // Windows ignores dots and spaces at the end, and would find another file. Includes "." and "..".
  if (segments.some((segment) => segment === '' || /[. ]$/.test(segment))) {
    throw new PackageError('invalid');
  }
  return segments;
}

async function inspect(path: string): Promise<BigIntStats> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes(errorCodeOrUnknown(error));
    throw isMissing ? new PackageError('missing') : error;
  }
}

/** Returns false for links, for devices, and for files with several hard links. */
function isPlainFile(stats: BigIntStats): boolean {
  return stats.isFile() && stats.nlink <= 1n;
}

function isSame(left: BigIntStats, right: BigIntStats): boolean {
  return left.dev === right.dev && left.ino === right.ino;
}

function assertSame(before: Target, after: Target): void {
  if (before.root !== after.root || !isSame(before.stats, after.stats)) {
    throw new PackageError('blocked');
  }
}

/** Reads the file if it is still the same. Reads one more byte to detect that it has grown. */
async function readSame({ path, stats }: Target, maxBytes: number): Promise<Uint8Array> {
  // Windows does not have all of these flags.
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  await using file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  const now = await file.stat({ bigint: true });
  if (!isPlainFile(now) || !isSame(now, stats)) throw new PackageError('blocked');
  if (now.size > maxBytes) throw new PackageError('too-large');
  const bytes = new Uint8Array(Number(now.size) + 1);
  return bytes.slice(0, await readInto(bytes, file));
}

function textFile(bytes: Uint8Array, isMarkdown: boolean): SkillPackageFile {
  let text: string;
  try {
    text = decodeUtf8(bytes);
  } catch {
    return { kind: 'unsupported' };
  }
  if (text.includes('\0')) return { kind: 'unsupported' };
  if (!isMarkdown) return { kind: 'text', text };
  const previewText = bytes.length > MAX_MARKDOWN_BYTES ? undefined : previewWithTimeout(text);
  if (previewText === undefined) return { kind: 'text', text, sourceOnly: true };
  return { kind: 'text', text, previewText };
}
