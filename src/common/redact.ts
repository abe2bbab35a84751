const REDACTED = '[REDACTED]';

/**
 * The order matters: a bearer token goes first, because the rule for named values would otherwise
 * take the word "Bearer" for the secret and leave the token standing.
 */
const RULES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/(\bbearer\s+)[^\s"',;]+/gi, `$1${REDACTED}`],
  [
    /(["']?(?:api[_-]?key|access[_-]?token|refresh[_-]?token|authorization|password|secret|token)["']?\s*[:=]\s*)(?:"(?:\\.|[^"\\\r\n])*"|'(?:\\.|[^'\\\r\n])*'|[^\s,;}]+)/gi,
    `$1${REDACTED}`,
  ],
  [/\bsk-[A-Za-z0-9_-]{8,}\b/g, REDACTED],
  [/(https?:\/\/)[^\s/@]+:[^\s/@]+@/gi, `$1${REDACTED}@`],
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
