import { isUtf8 } from 'node:buffer';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readFileBounded } from '../../common/files.ts';
import { SkillArchiveError } from '../archives/archive-error.ts';
import { compareCodeUnits, type SkillFile, skillContentHash } from '../archives/content-hash.ts';
import { decodeUtf8 } from '../archives/decode-utf8.ts';
import { readFrontmatter, skillFromFrontmatter } from '../archives/frontmatter.ts';
import { RESOURCE_DIRECTORIES, SKILL_FILE, SKILL_UPLOAD_LIMITS } from '../archives/limits.ts';
import { isSystemFile } from '../archives/normalize-files.ts';
import { storedZipSize } from '../archives/stored-zip.ts';
import { MAX_SKILL_NAME_LENGTH } from '../assistants/records.ts';
import { assertPortablePaths } from '../personal/portable-names.ts';
import type { SkillPackageFault } from './records.ts';

/** The files of one of the user's own skills, as they would be published. */
export type OwnSkillPackage =
  | {
      readonly kind: 'ok';
      /** Sorted by path. */
      readonly files: readonly SkillFile[];
      readonly contentHash: string;
      readonly fileCount: number;
      readonly byteSize: number;
    }
  | {
      readonly kind: 'invalid';
      readonly reason: SkillPackageFault;
      /** Path in the skill that causes the problem. */
      readonly detail?: string;
    };

type Refusal = Extract<OwnSkillPackage, { kind: 'invalid' }>;

/** Thrown to stop reading an invalid skill. Caught in this file. */
class Refused extends Error {
  readonly refusal: Refusal;

  constructor(reason: Refusal['reason'], detail?: string) {
    super(reason);
    this.refusal = { kind: 'invalid', reason, ...(detail !== undefined && { detail }) };
  }
}

/**
 * Reads a skill's folder and checks it against the market's rules. Rejects if it cannot be read.
 */
export async function readSkillPackage(folder: string): Promise<OwnSkillPackage> {
  try {
    const files = await collect(folder);
    const skillMd = files.find(({ path }) => path === SKILL_FILE);
    if (!skillMd || !hasValidFrontmatter(skillMd.content)) throw new Refused('package-frontmatter');
    checkPortable(files);
    if (storedZipSize(files) > SKILL_UPLOAD_LIMITS.zipBytes) throw new Refused('package-too-large');
    return {
      kind: 'ok',
      files,
      contentHash: skillContentHash(files),
      fileCount: files.length,
      byteSize: files.reduce((sum, { content }) => sum + content.length, 0),
    };
  } catch (error) {
    if (error instanceof Refused) return error.refusal;
    throw error;
  }
}

async function collect(root: string): Promise<readonly SkillFile[]> {
  const limits = SKILL_UPLOAD_LIMITS;
  const files: SkillFile[] = [];
  let byteSize = 0;

  async function walk(folder: string, prefix: string): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true });
    for (const entry of entries.toSorted((one, other) => compareCodeUnits(one.name, other.name))) {
      const path = prefix + entry.name;
      const isFolder = entry.isDirectory();
      if (isSystemFile(isFolder ? `${path}/` : path)) continue;
      const [top = ''] = path.split('/');
      const isResource = RESOURCE_DIRECTORIES.includes(top) && (isFolder || top !== path);
      if (isFolder && isResource) {
        await walk(join(folder, entry.name), `${path}/`);
        continue;
      }
      if (isFolder) throw new Refused('package-layout', `${path}/`);
      if (!entry.isFile() || !(isResource || path === SKILL_FILE)) {
        throw new Refused('package-layout', path);
      }
      if (files.length === limits.files) throw new Refused('package-too-many-files');
      const read = await readFileBounded(join(folder, entry.name), { maxBytes: limits.fileBytes });
      if (read.kind === 'too-large') throw new Refused('package-file-too-large', path);
      if (read.kind === 'failed') throw read.error;
      if (read.kind !== 'read') throw new Error(`${path} has changed`);
      byteSize += read.bytes.length;
      if (byteSize > limits.totalBytes) throw new Refused('package-too-large');
      if (!isUtf8(read.bytes)) throw new Refused('package-not-text', path);
      files.push({ path, content: read.bytes });
    }
  }

  await walk(root, '');
  return files.toSorted((one, other) => compareCodeUnits(one.path, other.path));
}

/** Refuses a skill that a colleague with Windows could not install. */
function checkPortable(files: readonly SkillFile[]): void {
  try {
    assertPortablePaths(files.map(({ path }) => path));
  } catch (error) {
    if (error instanceof SkillArchiveError) throw new Refused('package-layout', error.path);
    throw error;
  }
}

/** The market allows longer names, but colleagues' apps drop an assistant with such a skill. */
function hasValidFrontmatter(skillMd: Uint8Array): boolean {
  const skill = skillFromFrontmatter(readFrontmatter(decodeUtf8(skillMd)));
  return (
    skill !== undefined &&
    skill.name.length <= MAX_SKILL_NAME_LENGTH &&
    skill.description.trim().length <= SKILL_UPLOAD_LIMITS.description
  );
}
