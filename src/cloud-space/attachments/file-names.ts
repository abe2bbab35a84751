import { baseNameOf, splitName, truncateFileName } from '../../common/file-names.ts';

/** Characters that some system refuses in a name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: those are among them.
const REFUSED = /[\u0000-\u001f<>:"|?*]/g;
/** On Windows these are devices, whatever follows the first dot. */
const DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)\d)(?=\.|$)/i;
const LONGEST_NAME = 120;
const LONGEST_EXTENSION = 20;

/** A name from outside, made into one that a file can have in any folder, and that its readers can write. */
export function safeAttachmentFileName(name: string, fallback = 'attachment'): string {
  const { stem, extension } = splitName(plainName(name) || plainName(fallback));
  const shown = extension.length <= LONGEST_EXTENSION ? extension : '';
  const longest = Math.max(1, LONGEST_NAME - [...extension].length);
  const start = [...stem.replace(DEVICE, '_$&')].slice(0, longest).join('');
  return truncateFileName(start + shown);
}

function plainName(name: string): string {
  const trimmed = baseNameOf(name).normalize().replace(REFUSED, '_').trim();
  let end = trimmed.length;
  while (end > 0 && '. '.includes(trimmed.charAt(end - 1))) end -= 1;
  return trimmed.slice(0, end);
}

/** What a server says that its answer is called. */
export function contentDispositionFileName(header: string | null): string | undefined {
  const encoded = /filename\* *= *(?:UTF-8|utf-8)''([^;]*)/.exec(header ?? '')?.[1];
  if (encoded !== undefined) {
    try {
      return decodeURIComponent(encoded.trim());
    } catch {
      // There may be a plain one beside it.
    }
  }
  const [, quoted, bare] = /filename *= *(?:"((?:[^"\\]|\\.)*)"|([^;]*))/.exec(header ?? '') ?? [];
  return quoted?.replace(/\\(.)/g, '$1') || bare?.trim() || undefined;
}
