import { isAbsolute } from 'node:path';
import { isRepositoryFile } from '../../common/file-names.ts';
import { SkillArchiveError } from './archive-error.ts';
import { assertSkillFrontmatter } from './frontmatter.ts';
import { RESOURCE_DIRECTORIES, SKILL_FILE, SKILL_UPLOAD_LIMITS } from './limits.ts';
import { isUnsafeSegment, normalizeLocalSkillUpload } from './normalize-files.ts';
import { readZipEntries, type ZipEntry } from './read-zip.ts';

/**
 * Reads the files of a skill from a ZIP archive. Throws a `SkillArchiveError` if it is not valid.
 * With `untrustedLocal`, for an archive that the user has picked, more limits apply.
 */
export function readSkillArchive(bundle: Uint8Array, untrustedLocal = false): readonly ZipEntry[] {
  const entries = untrustedLocal ? readUpload(bundle) : readEntries(bundle, false);
  const paths = new Set<string>();
  for (const { path: name, isDirectory } of entries) {
    const path = validateArchivePath(name, isDirectory);
    if (paths.has(path)) {
      const message = `Skill archive contains duplicate path: ${path}`;
      throw new SkillArchiveError('duplicate-path', message, path);
    }
    paths.add(path);
  }
  const skillMd = entries.find(({ path }) => path === SKILL_FILE)?.content;
  if (!skillMd) {
    const message = 'Skill archive must contain a root SKILL.md.';
    throw new SkillArchiveError('missing-skill-md', message);
  }
  if (untrustedLocal && skillMd.length > SKILL_UPLOAD_LIMITS.fileBytes) {
    throw new SkillArchiveError('skill-md-too-large', 'SKILL.md exceeds 1 MB.');
  }
  assertSkillFrontmatter(skillMd, untrustedLocal);
  return entries;
}

function readUpload(bundle: Uint8Array): readonly ZipEntry[] {
  const files = normalizeLocalSkillUpload(readEntries(bundle, true));
  if (!files.some(({ path }) => path === SKILL_FILE)) {
    const message = 'Skill package root must contain SKILL.md.';
    throw new SkillArchiveError('missing-skill-md', message);
  }
  return files.map((file) => ({ ...file, isDirectory: false }));
}

function readEntries(bundle: Uint8Array, untrustedLocal: boolean): readonly ZipEntry[] {
  try {
    return readZipEntries(bundle, untrustedLocal).filter(({ path }) => !isRepositoryFile(path));
  } catch (error) {
    if (error instanceof SkillArchiveError) throw error;
    throw new SkillArchiveError('archive-corrupt', 'Skill ZIP is damaged or truncated.');
  }
}

/** Returns the path without a "/" at its end. Throws if a skill cannot have such a path. */
function validateArchivePath(path: string, isDirectory: boolean): string {
  const clean = isDirectory && path.endsWith('/') ? path.slice(0, -1) : path;
  const segments = clean.split('/');
  if (/[\\\0]/.test(path) || isAbsolute(path) || segments.some(isUnsafeSegment)) {
    const message = `Invalid Skill archive path: ${path}`;
    throw new SkillArchiveError('unsafe-path', message, path);
  }
  if (clean === SKILL_FILE) {
    if (!isDirectory) return clean;
    throw new SkillArchiveError('missing-skill-md', 'SKILL.md must be a file.');
  }
  const [folder = ''] = segments;
  if (!RESOURCE_DIRECTORIES.includes(folder)) {
    const message = `Skill archive path is outside an allowed resource directory: ${path}`;
    throw new SkillArchiveError('resource-path', message, path);
  }
  return clean;
}
