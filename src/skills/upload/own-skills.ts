import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { describeError, errorCode } from '../../common/errors.ts';
import { readFileBounded, unlessMissing } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { isText } from '../../common/records.ts';
import { readFrontmatter } from '../archives/frontmatter.ts';
import { SKILL_FILE } from '../archives/limits.ts';

/** What one cannot read is passed over, or in a strict look makes it fail. */
export interface SkillLook {
  readonly log: Log;
  readonly strict?: boolean;
}

/** Far more than any. */
const MAX_SKILL_MD_BYTES = 32 * 1024 * 1024;

/** The skills in the person's own folder: by the name that each gives itself, where it lies. */
export async function listOwnSkills(
  root: string,
  { log, strict = false }: SkillLook,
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

/** A link may lead to anything, also to what never ends. Only files are read. */
export async function skillNameOf(folder: string, strict = false): Promise<string | undefined> {
  const path = join(folder, SKILL_FILE);
  const read = await readFileBounded(path, { maxBytes: MAX_SKILL_MD_BYTES, followLink: true });
  if (read.kind === 'failed' && strict && errorCode(read.error) !== 'ENOENT') throw read.error;
  if (read.kind !== 'read') return undefined;
  const facts = readFrontmatter(Buffer.from(read.bytes).toString());
  return facts.kind === 'read' && isText(facts.name) ? facts.name : undefined;
}
