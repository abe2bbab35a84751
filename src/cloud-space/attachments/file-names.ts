import {
  baseNameOf,
  replaceDirectionCharacters,
  splitName,
  truncateFileName,
} from '../../common/file-names.ts';

/** Characters that at least one operating system forbids in file names. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are forbidden too.
const FORBIDDEN_CHARACTERS = /[\u0000-\u001f<>:"|?*]/g;
/** Windows reserves these names for devices, with any extension. */
const WINDOWS_DEVICE_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)\d)(?=\.|$)/i;
const MAX_NAME_LENGTH = 120;
const MAX_EXTENSION_LENGTH = 20;

/** Turns an untrusted name into a file name that is valid on every operating system. */
export function safeAttachmentFileName(name: string, fallback = 'attachment'): string {
  const { stem, extension } = splitName(plainName(name) || plainName(fallback));
  const keptExtension = extension.length <= MAX_EXTENSION_LENGTH ? extension : '';
  const maxStemLength = Math.max(1, MAX_NAME_LENGTH - [...extension].length);
  const start = [...stem.replace(WINDOWS_DEVICE_NAME, '_$&')].slice(0, maxStemLength).join('');
  return truncateFileName(start + keptExtension);
}

function plainName(name: string): string {
  const plain = replaceDirectionCharacters(baseNameOf(name).normalize());
  const trimmed = plain.replace(FORBIDDEN_CHARACTERS, '_').trim();
  let end = trimmed.length;
  while (end > 0 && '. '.includes(trimmed.charAt(end - 1))) end -= 1;
  return trimmed.slice(0, end);
}

/** Returns the file name in a Content-Disposition header, preferably the encoded `filename*`. */
export function contentDispositionFileName(header: string | null): string | undefined {
  const encoded = /filename\* *= *(?:UTF-8|utf-8)''([^;]*)/.exec(header ?? '')?.[1];
  if (encoded !== undefined) {
    try {
      return decodeURIComponent(encoded.trim());
    } catch {
      // Malformed encoding: use the plain `filename` instead.
    }
  }
  const [, quoted, bare] = /filename *= *(?:"((?:[^"\\]|\\.)*)"|([^;]*))/.exec(header ?? '') ?? [];
  return quoted?.replace(/\\(.)/g, '$1') || bare?.trim() || undefined;
}
