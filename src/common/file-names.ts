import { basename } from 'node:path';

/** Linux takes 255 bytes, 85 Chinese characters. The rest is for a number behind the name: " (999)". */
const MOST_BYTES_ON_LINUX = 255 - 6;

/** The extension with its dot; a dot at the beginning makes none. */
export function splitName(name: string): { readonly stem: string; readonly extension: string } {
  const dot = name.lastIndexOf('.');
  return dot > 0
    ? { stem: name.slice(0, dot), extension: name.slice(dot) }
    : { stem: name, extension: '' };
}

/** Without the folders before it. The path may come from another system, so either slash ends one. */
export function baseNameOf(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/**
 * What a file of this computer is called where others see it. macOS may write "é" as two characters: other
 * systems show them apart, and take the name for another one.
 */
export function normalizedBaseName(path: string): string {
  return basename(path).normalize();
}

/** Two names that people read as one are the same. */
export function foldedName(name: string): string {
  return name.normalize().toLocaleLowerCase();
}

/** In lower case, with its dot; empty when there is none, as in ".profile". */
export function fileExtension(path: string): string {
  return splitName(baseNameOf(path)).extension.toLowerCase();
}

/** The name itself, unless this system takes none so long. Then it ends earlier, and keeps its extension. */
export function truncateFileName(name: string): string {
  if (process.platform !== 'linux' || Buffer.byteLength(name) <= MOST_BYTES_ON_LINUX) return name;
  const { stem, extension } = splitName(name);
  const room = MOST_BYTES_ON_LINUX - Buffer.byteLength(extension);
  return room > 0 ? startOf(stem, room) + extension : startOf(name, MOST_BYTES_ON_LINUX);
}

/** As many whole characters as fit. */
function startOf(text: string, bytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(bytes)).read);
}
