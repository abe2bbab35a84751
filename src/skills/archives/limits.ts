import { isText } from '../../common/records.ts';

const MIB = 1024 * 1024;

/** What an archive from outside may hold. Texts are counted in UTF-16 code units. */
export const SKILL_UPLOAD_LIMITS = Object.freeze({
  zipBytes: 5 * MIB,
  /** Of all files together, unpacked. */
  totalBytes: 5 * MIB,
  fileBytes: MIB,
  files: 50,
  /** With folders and with what is left out later. */
  entries: 200,
  name: 80,
  description: 300,
});

/** Beside its `SKILL.md`, a skill has files in these folders only. */
export const RESOURCE_DIRECTORIES: readonly string[] = ['references', 'scripts', 'assets'];

export const SKILL_FILE = 'SKILL.md';

/** Lower-case words, joined by single hyphens. */
export function isSkillName(value: unknown): value is string {
  return isText(value) && /^[a-z\d]+(?:-[a-z\d]+)*$/.test(value);
}
