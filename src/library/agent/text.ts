import { isFileName } from './names.ts';

/** In UTF-8. */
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

/** Whether the agent reads and writes a file of this name as text. */
export function isEditableLibraryTextName(name: string): boolean {
  const [, ending] = /\.([^.]*)$/.exec(name.toLowerCase()) ?? [];
  return ending === undefined
    ? EDITABLE_NAMES.has(name.toLowerCase())
    : EDITABLE_ENDINGS.has(ending);
}

/** The name of a new text file, without blanks around it; nothing for one that it cannot have. */
export function createNameOf(value: unknown): string | undefined {
  const name = typeof value === 'string' ? value.trim() : '';
  return isFileName(name) && isEditableLibraryTextName(name) ? name : undefined;
}

/** Nothing for bytes that are no text. A mark at the start stays, and is written back with the rest. */
export function decodeEditableText(bytes: Uint8Array): string | undefined {
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
    return text.includes('\0') ? undefined : text;
  } catch {
    return undefined;
  }
}

/** Why a text cannot be saved as it is. */
export function textProblem(text: string): 'too-large' | 'not-text' | undefined {
  if (Buffer.byteLength(text) > MAX_MY_FILES_EDIT_BYTES) return 'too-large';
  // Half a character would be saved as another one.
  return text.includes('\0') || !text.isWellFormed() ? 'not-text' : undefined;
}

export interface TextEdit {
  readonly oldText: string;
  readonly newText: string;
}

/** Each edit works on what the ones before have left, and has to find its place there without doubt. */
export function applyEdits(
  text: string,
  edits: readonly TextEdit[],
):
  | { readonly kind: 'ok'; readonly text: string }
  | { readonly kind: 'edit-not-found' | 'edit-not-unique' } {
  let edited = text;
  for (const { oldText, newText } of edits) {
    const [start, another] = firstTwoPlaces(edited, oldText);
    if (start === undefined) return { kind: 'edit-not-found' };
    if (another !== undefined) return { kind: 'edit-not-unique' };
    edited = edited.slice(0, start) + newText + edited.slice(start + oldText.length);
  }
  return { kind: 'ok', text: edited };
}

/**
 * Where the words begin in the text; two places may overlap. In a text that repeats itself, `indexOf`
 * takes a minute for long words, and the whole app stands still meanwhile.
 */
function firstTwoPlaces(text: string, words: string): readonly number[] {
  /** By how much has matched: how much of that can be the beginning of a later place. */
  const remains = new Uint32Array(words.length + 1);
  const places: number[] = [];
  let matched = 0;

  function take(character: number): void {
    while (matched > 0 && words.charCodeAt(matched) !== character) matched = remains[matched] ?? 0;
    if (words.charCodeAt(matched) === character) matched += 1;
  }

  for (let index = 1; index < words.length; index += 1) {
    take(words.charCodeAt(index));
    remains[index + 1] = matched;
  }
  matched = 0;
  for (let index = 0; index < text.length && places.length < 2; index += 1) {
    take(text.charCodeAt(index));
    if (matched === words.length) places.push(index + 1 - words.length);
  }
  return places;
}
