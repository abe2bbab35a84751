/** More than anybody names in one answer. */
const MAX_SHARE_CANDIDATES = 100;
export const MAX_SHARE_PATH_LENGTH = 1024;

const CODE_SPAN = /`([^`\r\n]+)`/g;
const AT_REFERENCE = /(?<=^|[\s(（[「『])@([^\s`'"()（）,，;；<>]+)/g;

interface Reference {
  readonly text: string;
  readonly position: number;
}

/**
 * What in an agent's answer may be the path of a file: the targets of links, code, and what stands behind
 * an "@". Answers are long and may be hostile, so each kind is found in one way through the text.
 */
export function referencedPathCandidates(reply: string): readonly string[] {
  const references = [
    ...linkTargets(reply),
    ...referencesBy(CODE_SPAN, reply),
    ...referencesBy(AT_REFERENCE, reply),
  ].toSorted((one, other) => one.position - other.position);
  const paths = new Set<string>();
  for (const text of new Set(references.map((reference) => reference.text))) {
    const path = cleaned(text);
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

/** Such as [a plan](docs/plan.md "With a title"). */
function linkTargets(text: string): readonly Reference[] {
  if (!text.includes('](')) return [];
  const found: Reference[] = [];
  const targetAt = targetReader(text);
  const marks = /[[\]\r\n]/g;
  let opened = -1;
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    if (mark[0] === '[') {
      if (opened < 0) opened = mark.index;
      continue;
    }
    const position = opened;
    opened = -1;
    if (position < 0 || mark[0] !== ']' || text[mark.index + 1] !== '(') continue;
    const target = targetAt(mark.index + 2);
    if (!target) continue;
    found.push({ text: text.slice(target.start, target.end), position });
    marks.lastIndex = target.after;
  }
  return found;
}

/** Reads what stands between a link's round brackets. */
function targetReader(text: string) {
  const word = nextPlaces(text, (character) => !isBlank(character));
  const bare = nextPlaces(text, (character) => character === ')' || isBlank(character));
  const angle = nextPlaces(text, (character) => '>\r\n'.includes(character));
  const title = nextPlaces(text, (character) => '"\r\n'.includes(character));

  /** Where the link ends when its target ends here. */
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

/** For every place, where the next such character stands. Looked up once, or each link would look again. */
function nextPlaces(text: string, isOne: (character: string) => boolean): (from: number) => number {
  const next = new Uint32Array(text.length + 1).fill(text.length);
  let place = text.length;
  for (let index = place - 1; index >= 0; index -= 1) {
    if (isOne(text.charAt(index))) place = index;
    next[index] = place;
  }
  return (from) => next[from] ?? text.length;
}

/** Nothing for what is no path. */
function cleaned(raw: string): string | undefined {
  let text = raw.trim();
  if (text.startsWith('<') && text.endsWith('>')) text = text.slice(1, -1).trim();
  if (/^file:\/\//i.test(text)) {
    const path = pathOfFileUrl(text);
    if (path === undefined) return undefined;
    text = path;
  } else if (/^[a-z][a-z\d+.-]*:/i.test(text) && !/^[a-z]:[\\/]/i.test(text)) return undefined;
  text = withoutMarks(text.split(/[?#]/, 1)[0] ?? '').replace(/:\d+(?::\d+)?$/, '');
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

/** Without the end of the sentence that it stands in. */
function withoutMarks(text: string): string {
  let end = text.length;
  while (end > 0 && '.,;:!?。，；：！？、)）]』」"\'`'.includes(text.charAt(end - 1))) end -= 1;
  return text.slice(0, end);
}
