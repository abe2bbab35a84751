import { isText } from '../../common/records.ts';

const MIB = 1024 * 1024;

/** Limits for an archive that a user imports. Texts are counted in UTF-16 code units. */
export const SKILL_UPLOAD_LIMITS = Object.freeze({
  zipBytes: 5 * MIB,
  /** Limit for all files together after unpacking. */
  totalBytes: 5 * MIB,
  fileBytes: MIB,
  files: 50,
  /** Includes folders and ignored system files. */
  entries: 200,
  name: 80,
  description: 300,
});

/** The only top-level folders that a skill may have. */
export const RESOURCE_DIRECTORIES: readonly string[] = ['references', 'scripts', 'assets'];

export const SKILL_FILE = 'SKILL.md';

/** Checks for lower-case words and digits, joined by single hyphens. */
export function isSkillName(value: unknown): value is string {
  return isText(value) && /^[a-z\d]+(?:-[a-z\d]+)*$/.test(value);
}
