import { isFileName } from './names.ts';

/** Size limit for texts in UTF-8. */
export const MAX_MY_FILES_EDIT_BYTES = 4 * 1024 * 1024;

const EDITABLE_ENDINGS: ReadonlySet<string> = new Set(
  (
    'md markdown txt text log csv tsv json jsonl yaml yml toml ini xml html htm css scss less ' +
    'js jsx ts tsx cjs cjsx cts ctsx mjs mjsx mts mtsx py sh bash ps1 sql rs go java c h cpp hpp ' +
    'rb php vue svelte'
  ).split(' '),
);
const EDITABLE_NAMES: ReadonlySet<string> = new Set([
  'makefile',
  'dockerfile',
  'license',
  'readme',
]);

/** Returns whether the agent can read and write a file with this name as text. */
export function isEditableLibraryTextName(name: string): boolean {
  const [, ending] = /\.([^.]*)$/.exec(name.toLowerCase()) ?? [];
  return ending === undefined
    ? EDITABLE_NAMES.has(name.toLowerCase())
    : EDITABLE_ENDINGS.has(ending);
}

/** Trims the name for a new text file. Returns undefined if it is invalid. */
export function createNameOf(value: unknown): string | undefined {
  const name = typeof value === 'string' ? value.trim() : '';
  return isFileName(name) && isEditableLibraryTextName(name) ? name : undefined;
}

/** Decodes UTF-8. Returns undefined for other content. Keeps a byte order mark, so that it is saved again. */
export function decodeEditableText(bytes: Uint8Array): string | undefined {
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
    return text.includes('\0') ? undefined : text;
  } catch {
    return undefined;
  }
}

/** Returns why a text cannot be saved, or undefined if it can. */
export function textProblem(text: string): 'too-large' | 'not-text' | undefined {
  if (Buffer.byteLength(text) > MAX_MY_FILES_EDIT_BYTES) return 'too-large';
  // Half a surrogate pair would be saved as a replacement character.
  return text.includes('\0') || !text.isWellFormed() ? 'not-text' : undefined;
}

export interface TextEdit {
  readonly oldText: string;
  readonly newText: string;
}

/** Applies the edits one after another. Each `oldText` must occur exactly once in the current text. */
export function applyEdits(
  text: string,
  edits: readonly TextEdit[],
):
  | { readonly kind: 'ok'; readonly text: string }
  | { readonly kind: 'edit-not-found' | 'edit-not-unique' } {
  let edited = text;
  for (const { oldText, newText } of edits) {
    const [start, another] = firstTwoMatches(edited, oldText);
    if (start === undefined) return { kind: 'edit-not-found' };
    if (another !== undefined) return { kind: 'edit-not-unique' };
    edited = edited.slice(0, start) + newText + edited.slice(start + oldText.length);
  }
  return { kind: 'ok', text: edited };
}

/**
 * Returns up to two positions of the search text, which may overlap. Uses the Knuth-Morris-Pratt algorithm,
 * because `indexOf` can block the app for a minute if both texts are long and repetitive.
 */
function firstTwoMatches(text: string, search: string): readonly number[] {
  /**
   * Failure table: for each number of matched characters, how many of them can begin a later match.
   */
  const fallbacks = new Uint32Array(search.length + 1);
  const matches: number[] = [];
  let matched = 0;

  function take(character: number): void {
    while (matched > 0 && search.charCodeAt(matched) !== character)
      matched = fallbacks[matched] ?? 0;
    if (search.charCodeAt(matched) === character) matched += 1;
  }

  for (let index = 1; index < search.length; index += 1) {
    take(search.charCodeAt(index));
    fallbacks[index + 1] = matched;
  }
  matched = 0;
  for (let index = 0; index < text.length && matches.length < 2; index += 1) {
    take(text.charCodeAt(index));
    if (matched === search.length) matches.push(index + 1 - search.length);
  }
  return matches;
}
