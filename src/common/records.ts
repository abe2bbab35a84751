/** Returns whether the value is an object, but neither null nor an array. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** Returns whether the value is a whole number from 0 that JavaScript can represent exactly. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

export function isTextList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every(isText);
}

/** Returns whether the value is one of the texts in the list. */
export function isOneOf<Text extends string>(list: readonly Text[], value: unknown): value is Text {
  return list.some((entry) => entry === value);
}

/** Parses a list. Returns undefined if any entry is invalid. */
export function parseEach<Entry>(
  value: unknown,
  parse: (entry: unknown) => Entry | undefined,
): readonly Entry[] | undefined {
  const entries = parseSome(value, parse);
  return Array.isArray(value) && entries.length === value.length ? entries : undefined;
}

/** Parses a list and skips invalid entries. Returns an empty list if the value is not a list. */
export function parseSome<Entry>(
  value: unknown,
  parse: (entry: unknown) => Entry | undefined,
): readonly Entry[] {
  if (!Array.isArray(value)) return [];
  return value.map((entry) => parse(entry)).filter((entry) => entry !== undefined);
}

/** Far deeper than real data. A few million levels would block the process for seconds. */
const MAX_JSON_DEPTH = 1000;

/** Parses JSON. Returns undefined if the text is invalid or nested too deeply. */
export function parseJson(text: string): { readonly value: unknown } | undefined {
  if (isNestedDeeper(text, MAX_JSON_DEPTH)) return undefined;
  try {
    return { value: JSON.parse(text) };
  } catch {
    return undefined;
  }
}

/** Checks the depth in one pass without parsing. Brackets in strings don't count. */
function isNestedDeeper(json: string, levels: number): boolean {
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

/** Parses a JSON object. Returns null for any other text. */
export function parseJsonObject(text: string): Record<string, unknown> | null {
  const value = parseJson(text)?.value;
  return isRecord(value) ? value : null;
}

/** Returns indented JSON, for files that users may open. */
export function serialize(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** Returns the value if it is a text with at least one character. White space counts. */
export function nonEmptyText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
