import { basename } from 'node:path';

/** Linux allows 255 bytes (85 Chinese characters). Six are reserved for a number: " (999)". */
const MAX_BYTES_ON_LINUX = 255 - 6;

/** Separates the extension, including its dot. A name that starts with its only dot has none. */
export function splitName(name: string): { readonly stem: string; readonly extension: string } {
  const dot = name.lastIndexOf('.');
  return dot > 0
    ? { stem: name.slice(0, dot), extension: name.slice(dot) }
    : { stem: name, extension: '' };
}

/** Returns the last part of a path from any operating system: both slashes are separators. */
export function baseNameOf(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/**
 * Returns a local file's name for use on other systems. macOS may store "é" as two characters,
 * which other systems display separately and treat as a different name.
 */
export function normalizedBaseName(path: string): string {
  return basename(path).normalize();
}

/**
 * Replaces the characters that reverse the direction of text in a name from another user. With them,
 * a program can look like "invoice.pdf".
 */
export function replaceDirectionCharacters(name: string): string {
  return name.replaceAll(/[\u202a-\u202e\u2066-\u2069]/g, '_');
}

/**
 * Folders of version-control systems, and a file without which no folder is a Git repository. Some
 * disks ignore letter case, and what follows ":" or dots at the end of a name. Windows also finds ".git"
 * under a short name, such as "GIT~1".
 */
const REPOSITORY_FILE =
  /(?:^|\/)(?:(?:\.(?:git|hg|jj|sl)|(?:git|hg|jj|sl)~\d|_darcs)[. ]*(?:[:/]|$)|head[. ]*(?::|$))/iu;

/**
 * Returns true for the path of a file that belongs to a repository. Never copy such a file from another
 * user: even `git status` runs programs that the repository's settings name.
 */
export function isRepositoryFile(path: string): boolean {
  // Some disks ignore invisible characters.
  return REPOSITORY_FILE.test(path.replaceAll(/\p{Cf}/gu, ''));
}

/** Returns the name in a form for comparison that ignores letter case and Unicode normalization. */
export function foldedName(name: string): string {
  return name.normalize().toLocaleLowerCase();
}

/** Returns the extension in lower case with its dot. Empty if there is none, as in ".profile". */
export function fileExtension(path: string): string {
  return splitName(baseNameOf(path)).extension.toLowerCase();
}

/** Shortens a name that is too long for Linux, but keeps its extension. No-op on other systems. */
export function truncateFileName(name: string): string {
  if (process.platform !== 'linux' || Buffer.byteLength(name) <= MAX_BYTES_ON_LINUX) return name;
  const { stem, extension } = splitName(name);
  const room = MAX_BYTES_ON_LINUX - Buffer.byteLength(extension);
  return room > 0
    ? truncateToBytes(stem, room) + extension
    : truncateToBytes(name, MAX_BYTES_ON_LINUX);
}

/** Shortens a name to this many characters (UTF-16 code units), but keeps its extension. */
export function shortenFileName(name: string, maxLength: number): string {
  if (name.length <= maxLength) return name;
  const { stem, extension } = splitName(name);
  const [start, end] = extension.length < maxLength ? [stem, extension] : [name, ''];
  // Never cuts a character in half.
  return start.slice(0, maxLength - end.length).replace(/[\ud800-\udbff]$/, '') + end;
}

/** Adds a number before the extension, as in "plan (2).txt", within this length. */
export function numberFileName(name: string, number: number, maxLength: number): string {
  const suffix = ` (${number})`;
  const { stem, extension } = splitName(shortenFileName(name, maxLength - suffix.length));
  return stem + suffix + extension;
}

/** Returns as many whole characters as fit into this number of bytes. */
function truncateToBytes(text: string, bytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(bytes)).read);
}
