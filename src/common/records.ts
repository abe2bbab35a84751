/** A plain object: neither null nor an array. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** A whole number from 0, and exact. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

export function isTextList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every(isText);
}

/** One of a fixed list of texts. */
export function isOneOf<Text extends string>(list: readonly Text[], value: unknown): value is Text {
  return list.some((entry) => entry === value);
}

/** A list of which each entry can be parsed. Nothing when one of them cannot. */
export function parseEach<Entry>(
  value: unknown,
  parse: (entry: unknown) => Entry | undefined,
): readonly Entry[] | undefined {
  const entries = parseSome(value, parse);
  return Array.isArray(value) && entries.length === value.length ? entries : undefined;
}

/** Of a list the entries that can be parsed. What is no list has none. */
export function parseSome<Entry>(
  value: unknown,
  parse: (entry: unknown) => Entry | undefined,
): readonly Entry[] {
  if (!Array.isArray(value)) return [];
  return value.map((entry) => parse(entry)).filter((entry) => entry !== undefined);
}

/** Far from anything that is meant to be read. A few million levels hold the process for seconds. */
const DEEPEST_JSON = 1000;

/** What a text holds as JSON; nothing when it is none, or nested without end. */
export function parseJson(text: string): { readonly value: unknown } | undefined {
  if (isDeeper(text, DEEPEST_JSON)) return undefined;
  try {
    return { value: JSON.parse(text) };
  } catch {
    return undefined;
  }
}

/** By one look at each character. Brackets in strings don't count. */
function isDeeper(json: string, levels: number): boolean {
  let depth = 0;
  let quoted = false;
  for (let at = 0; at < json.length; at += 1) {
    const character = json[at];
    if (character === '"') quoted = !quoted;
    else if (quoted && character === '\\') at += 1;
    else if (quoted) continue;
    else if (character === '[' || character === '{') depth += 1;
    else if (character === ']' || character === '}') depth -= 1;
    if (depth > levels) return true;
  }
  return false;
}

/** The JSON object that a text holds; null for anything else. */
export function parseJsonObject(text: string): Record<string, unknown> | null {
  const value = parseJson(text)?.value;
  return isRecord(value) ? value : null;
}

/** As JSON for a file that a person may open. */
export function serialize(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** The value when it is a text of at least one character; blanks count. */
export function nonEmptyText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
