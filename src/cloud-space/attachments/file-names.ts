/** Characters that some system refuses in a name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: those are among them.
const REFUSED = /[\u0000-\u001f<>:"|?*]/g;
/** On Windows these are devices, whatever follows the first dot. */
const DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)\d)(?=\.|$)/i;
const LONGEST_NAME = 120;
const LONGEST_EXTENSION = 20;
/** Of a Linux file name, without what a free name may need besides: " (999)". */
const MOST_BYTES = process.platform === 'linux' ? 255 - 6 : Number.POSITIVE_INFINITY;

/** A name from outside, made into one that a file can have in any folder. */
export function safeAttachmentFileName(name: string, fallback = 'attachment'): string {
  const { stem, extension } = splitName(plainName(name) || plainName(fallback));
  const shown = extension.length <= LONGEST_EXTENSION ? extension : '';
  const longest = Math.max(1, LONGEST_NAME - [...extension].length);
  const bytes = MOST_BYTES - Buffer.byteLength(shown);
  return cut(stem.replace(DEVICE, '_$&'), longest, bytes) + shown;
}

function plainName(name: string): string {
  const last = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1);
  const trimmed = last.replace(REFUSED, '_').trim();
  let end = trimmed.length;
  while (end > 0 && '. '.includes(trimmed.charAt(end - 1))) end -= 1;
  return trimmed.slice(0, end);
}

function cut(stem: string, longest: number, bytes: number): string {
  let room = bytes;
  const kept = [...stem].slice(0, longest).filter((character) => {
    room -= Buffer.byteLength(character);
    return room >= 0;
  });
  return kept.join('');
}

/** The extension with its dot; a dot at the beginning makes none. */
export function splitName(name: string): { readonly stem: string; readonly extension: string } {
  const dot = name.lastIndexOf('.');
  return dot > 0
    ? { stem: name.slice(0, dot), extension: name.slice(dot) }
    : { stem: name, extension: '' };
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
