import { isRepositoryFile } from '../../common/file-names.ts';
import { SkillArchiveError } from './archive-error.ts';
import type { SkillFile } from './content-hash.ts';
import { decodeUtf8 } from './decode-utf8.ts';
import { SKILL_UPLOAD_LIMITS } from './limits.ts';

/** Cleans up the paths in an archive that a user imports, and removes a folder around all files. */
export function normalizeLocalSkillUpload(entries: readonly SkillFile[]): readonly SkillFile[] {
  const files = new Map<string, Uint8Array>();
  for (const { path: name, content } of entries) {
    const path = sanitizeUploadPath(name);
    if (isSystemFile(path)) continue;
    if (files.has(path)) {
      throw new SkillArchiveError('duplicate-path', 'Duplicate normalized path.', path);
    }
    files.set(path, asPlainUtf8(content, path));
  }
  if (files.size === 0) {
    throw new SkillArchiveError('missing-skill-md', 'The ZIP contains no Skill files.');
  }
  if (files.size > SKILL_UPLOAD_LIMITS.files) {
    throw new SkillArchiveError('too-many-files', 'Skill ZIP contains more than 50 files.');
  }
  const cut = commonFolder([...files.keys()]).length;
  return [...files].map(([path, content]) => ({ path: path.slice(cut), content }));
}

/** Checks for files that are not part of a skill, such as `.DS_Store` and those in `.git`. */
export function isSystemFile(path: string): boolean {
  return (
    path.startsWith('__MACOSX/') ||
    /(?:^|\/)(?:\.DS_Store|Thumbs\.db)$/.test(path) ||
    isRepositoryFile(path)
  );
}

/** Removes the byte-order mark. Throws if the content is not UTF-8. */
function asPlainUtf8(content: Uint8Array, path: string): Uint8Array {
  try {
    return Buffer.from(decodeUtf8(content));
  } catch {
    throw new SkillArchiveError('invalid-encoding', 'Package files must use UTF-8 text.', path);
  }
}

/** Returns the folder that all paths start with, including its "/", or an empty text. */
function commonFolder(paths: readonly string[]): string {
  const [first = ''] = paths;
  const folder = first.slice(0, first.indexOf('/') + 1);
  return paths.every((path) => path.startsWith(folder)) ? folder : '';
}

/** Replaces characters in a path that some operating systems forbid. */
function sanitizeUploadPath(name: string): string {
  const segments = name.normalize('NFKC').replaceAll('\\', '/').trim().split('/');
  const clean = segments.map((segment) =>
    segment
      // biome-ignore lint/suspicious/noControlCharactersInRegex: it removes control characters.
      .replaceAll(/[\u0000-\u001f\u007f]/g, '')
      .replaceAll(/[<>:"\\|?*]+/g, '_')
      .trim(),
  );
  if ([...segments, ...clean].some(isUnsafeSegment)) {
    throw new SkillArchiveError('unsafe-path', 'Invalid package path.', name);
  }
  return clean.join('/');
}

/** Checks for parts of a path that are empty or lead to another folder. */
export function isUnsafeSegment(segment: string): boolean {
  return segment === '' || segment === '.' || segment === '..';
}
