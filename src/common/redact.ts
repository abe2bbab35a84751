const REDACTED = '[REDACTED]';

/**
 * The order matters: a token behind the word "Bearer" or another scheme goes first, because the rule
 * for named values would otherwise take that word for the secret and leave the token standing.
 *
 * Lines can be long, and come from anywhere: no pattern may look at a character more than a few times.
 */
const RULES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/(\bbearer\s+)[^\s"',;]+/gi, `$1${REDACTED}`],
  // One word, or a list such as: username="ann", response="6629"
  [
    /(authorization["']?\s*[:=]\s*(?!bearer\s)[\w-]+[ \t]+)(?:="[^"\r\n]*(?:"(?!\w)|$)|[^\s"',;]|;(?=\w)|, *(?=[\w-]+=))+/gi,
    `$1${REDACTED}`,
  ],
  // The last form of a value is that of JSON within JSON.
  [
    /((?:api[_-]?key|access[_-]?token|refresh[_-]?token|authorization|password|secret|token)\\*["']?\s*(?:=>?|:)\s*)(?:"(?:\\.|[^"\\\r\n])*"|'(?:\\.|[^'\\\r\n])*'|\\+"[^"\r\n]*"|[^\s,;}]+)/gi,
    `$1${REDACTED}`,
  ],
  [/\bsk-[A-Za-z0-9_-]{8,}\b/g, REDACTED],
  // A token may stand there alone, as a name.
  [/(https?:\/\/)[^\s/]+@/gi, `$1${REDACTED}@`],
  [/\/(?:Users|home)\/[^/\s]+/g, '/home/[USER]'],
  [/C:\\Users\\[^\\\s]+/gi, 'C:\\Users\\[USER]'],
];

/** Takes secrets and account names out of a text before it reaches a log, a record or a person. */
export function redact(text: string): string {
  return RULES.reduce(
    (result, [pattern, replacement]) => result.replace(pattern, replacement),
    text,
  );
}
