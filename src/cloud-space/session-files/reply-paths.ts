/** Limit for paths in a reply, because each costs a file system lookup. */
const MAX_SHARE_CANDIDATES = 100;
export const MAX_SHARE_PATH_LENGTH = 1024;

const CODE_SPAN = /`([^`\r\n]+)`/g;
const AT_REFERENCE = /(?<=^|[\s(（[「『])@([^\s`'"()（）,，;；<>]+)/g;

interface Reference {
  readonly text: string;
  readonly position: number;
}

/**
 * Finds possible file paths in an agent's reply: link targets, inline code, and references such as
 * "@docs/plan.md". Replies are long and untrusted, so each search must run in linear time.
 */
export function referencedPathCandidates(reply: string): readonly string[] {
  const references = [
    ...linkTargets(reply),
    ...referencesBy(CODE_SPAN, reply),
    ...referencesBy(AT_REFERENCE, reply),
  ].toSorted((one, other) => one.position - other.position);
  const paths = new Set<string>();
  for (const text of new Set(references.map((reference) => reference.text))) {
    const path = normalizePath(text);
    if (path !== undefined) paths.add(path);
    if (paths.size === MAX_SHARE_CANDIDATES) break;
  }
  return [...paths];
}

function referencesBy(pattern: RegExp, reply: string): readonly Reference[] {
  const found: Reference[] = [];
  pattern.lastIndex = 0;
  for (let match = pattern.exec(reply); match; match = pattern.exec(reply)) {
    found.push({ text: match[1] ?? '', position: match.index });
  }
  return found;
}

/** Finds the targets of Markdown links, such as [a plan](docs/plan.md "With a title"). */
function linkTargets(text: string): readonly Reference[] {
  if (!text.includes('](')) return [];
  const found: Reference[] = [];
  const targetAt = createTargetReader(text);
  const brackets = /[[\]\r\n]/g;
  let opened = -1;
  for (let bracket = brackets.exec(text); bracket; bracket = brackets.exec(text)) {
    if (bracket[0] === '[') {
      if (opened < 0) opened = bracket.index;
      continue;
    }
    const position = opened;
    opened = -1;
    if (position < 0 || bracket[0] !== ']' || text[bracket.index + 1] !== '(') continue;
    const target = targetAt(bracket.index + 2);
    if (!target) continue;
    found.push({ text: text.slice(target.start, target.end), position });
    brackets.lastIndex = target.after;
  }
  return found;
}

/** Creates a parser for the part of a Markdown link in round brackets. */
function createTargetReader(text: string) {
  const word = indexNextMatches(text, (character) => !isBlank(character));
  const bare = indexNextMatches(text, (character) => character === ')' || isBlank(character));
  const angle = indexNextMatches(text, (character) => '>\r\n'.includes(character));
  const title = indexNextMatches(text, (character) => '"\r\n'.includes(character));

  /** Returns the index after the link's closing bracket, if the target ends at `end`. */
  function closing(end: number): number | undefined {
    let next = word(end);
    if (next > end && text[next] === '"') {
      const quote = title(next + 1);
      if (text[quote] !== '"') return undefined;
      next = word(quote + 1);
    }
    return text[next] === ')' ? next + 1 : undefined;
  }

  return (from: number) => {
    const start = word(from);
    const ends = [text[start] === '<' ? angle(start) + 1 : start, bare(start)];
    for (const end of ends) {
      const after = end > start && end <= text.length ? closing(end) : undefined;
      if (after !== undefined) return { start, end, after };
    }
    return undefined;
  };
}

const isBlank = (character: string) => character.trim() === '';

/**
 * Returns a lookup from an index to the next matching character at or after it. The table is built
 * once: a search for each link would take quadratic time.
 */
function indexNextMatches(
  text: string,
  matches: (character: string) => boolean,
): (from: number) => number {
  const next = new Uint32Array(text.length + 1).fill(text.length);
  let nextIndex = text.length;
  for (let index = nextIndex - 1; index >= 0; index -= 1) {
    if (matches(text.charAt(index))) nextIndex = index;
    next[index] = nextIndex;
  }
  return (from) => next[from] ?? text.length;
}

/** Removes what is not part of the path, such as a line number. Undefined if there is no path. */
function normalizePath(raw: string): string | undefined {
  let text = raw.trim();
  if (text.startsWith('<') && text.endsWith('>')) text = text.slice(1, -1).trim();
  if (/^file:\/\//i.test(text)) {
    const path = pathOfFileUrl(text);
    if (path === undefined) return undefined;
    text = path;
  } else if (/^[a-z][a-z\d+.-]*:/i.test(text) && !/^[a-z]:[\\/]/i.test(text)) return undefined;
  text = withoutTrailingPunctuation(text.split(/[?#]/, 1)[0] ?? '').replace(/:\d+(?::\d+)?$/, '');
  if (text === '' || text.length > MAX_SHARE_PATH_LENGTH || /[\0\r\n]/.test(text)) return undefined;
  return /[\\/]|\.[\p{L}\p{N}_-]{1,16}$/u.test(text) ? text : undefined;
}

function pathOfFileUrl(address: string): string | undefined {
  try {
    return decodeURIComponent(new URL(address).pathname).replace(/^\/(?=[a-z]:\/)/i, '');
  } catch {
    return undefined;
  }
}

/** Removes punctuation that belongs to the surrounding sentence. */
function withoutTrailingPunctuation(text: string): string {
  let end = text.length;
  while (end > 0 && '.,;:!?。，；：！？、)）]』」"\'`'.includes(text.charAt(end - 1))) end -= 1;
  return text.slice(0, end);
}
