const REDACTED = '[REDACTED]';

/**
 * The order matters: tokens after "Bearer" or another scheme must be removed first. Otherwise the
 * rule for named values would remove the scheme and leave the token.
 *
 * Lines can be long and untrusted, so every pattern must run in linear time.
 */
const RULES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/(\bbearer\s+)[^\s"',;]+/gi, `$1${REDACTED}`],
  // Matches a single token, or a list such as: username="ann", response="6629"
  [
    /(authorization["']?\s*[:=]\s*(?!bearer\s)[\w-]+[ \t]+)(?:="[^"\r\n]*(?:"(?!\w)|$)|[^\s"',;]|;(?=\w)|, *(?=[\w-]+=))+/gi,
    `$1${REDACTED}`,
  ],
  // Values can be quoted, escaped as in JSON within JSON, or unquoted.
  [
    /((?:api[_-]?key|access[_-]?token|refresh[_-]?token|authorization|password|secret|token|密码|口令|密钥|令牌)\\*["']?\s*(?:=>?|[:：])\s*)(?:"(?:\\.|[^"\\\r\n])*"|'(?:\\.|[^'\\\r\n])*'|\\+"[^"\r\n]*"|[^\s,;}]+)/gi,
    `$1${REDACTED}`,
  ],
  [/\bsk-[A-Za-z0-9_-]{8,}\b/g, REDACTED],
  // Matches a URL's credentials, which may be a single token without a password.
  [/(?<=\w):\/\/[^\s/]+@/g, `://${REDACTED}@`],
  [/\/(?:Users|home)\/[^/\s]+/g, '/home/[USER]'],
  [/C:\\Users\\[^\\\s]+/gi, 'C:\\Users\\[USER]'],
];

/** Removes secrets and account names from a text before it is logged, stored or shown. */
export function redact(text: string): string {
  return RULES.reduce(
    (result, [pattern, replacement]) => result.replace(pattern, replacement),
    text,
  );
}
