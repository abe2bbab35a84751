import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { describeError } from '../../common/errors.ts';
import { unlessMissing } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { isText } from '../../common/records.ts';
import { readFrontmatter } from '../archives/frontmatter.ts';
import { SKILL_FILE } from '../archives/limits.ts';
import { readTextExcerpt } from '../workspace/text-excerpt.ts';

export interface SkillReadOptions {
  readonly log: Log;
  /** True to reject if a skill cannot be read, false to leave it out. */
  readonly strict?: boolean;
}

/** The frontmatter is at the beginning of the file. A longer one is ignored. */
const SKILL_MD_HEAD_BYTES = 32 * 1024;

/** Returns the folders of the user's own skills, by the names in their `SKILL.md`. */
export async function listOwnSkills(
  root: string,
  { log, strict = false }: SkillReadOptions,
): Promise<ReadonlyMap<string, string>> {
  const skills = new Map<string, string>();
  let entries: readonly Dirent[] = [];
  try {
    entries = (await unlessMissing(readdir(root, { withFileTypes: true }))) ?? [];
  } catch (error) {
    log(`own skills could not be listed (${describeError(error)})`);
    if (strict) throw error;
  }
  for (const entry of entries) {
    if (!entry.isDirectory() || entry.name.startsWith('.')) continue;
    const folder = join(root, entry.name);
    const name = await skillNameOf(folder, strict);
    if (name !== undefined && !skills.has(name)) skills.set(name, folder);
  }
  return skills;
}

/** Returns the name in the `SKILL.md` of a folder, or undefined if there is none. */
export async function skillNameOf(folder: string, strict = false): Promise<string | undefined> {
  const read = await readTextExcerpt(join(folder, SKILL_FILE), SKILL_MD_HEAD_BYTES);
  if (read.kind === 'failed' && strict) throw read.error;
  if (read.kind !== 'read') return undefined;
  const frontmatter = readFrontmatter(read.text);
  return frontmatter.kind === 'read' && isText(frontmatter.name) ? frontmatter.name : undefined;
}
