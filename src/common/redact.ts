import { REDACTED, redactSecrets } from './diagnostic-redactor.ts';

/** Fewer names than in logs, because messages such as "auth: user not found" must stay readable. */
const NAMES = 'api[_-]?key|authorization|password|secret|token';
const SECRET_KEY = new RegExp(`(?:${NAMES})$`, 'i');
const NAMED_VALUE = new RegExp(
  String.raw`((?:${NAMES})["']?\s*(?:=>?|[:：])\s*)(?:"[^"\r\n]*"|'[^'\r\n]*'|[^\s,;}]+)`,
  'gi',
);
const BEARER_HEADER = /(authorization["']?\s*[:=]\s*)bearer\s+[^\s"',;]+/gi;

/**
 * Removes secrets and account names from a text before it is logged, stored or shown. In contrast to
 * the diagnostic redactor, it also hides numbers, replaces values together with their quotes, and
 * writes home folders alike on macOS and Linux.
 */
export function redact(text: string): string {
  // Bearer tokens leave a second placeholder, for the scheme.
  return redactSecrets(text.replace(BEARER_HEADER, `$1${REDACTED} ${REDACTED}`), SECRET_KEY)
    .replace(NAMED_VALUE, `$1${REDACTED}`)
    .replace(/\/(?:Users|home)\/[^/\s]+/g, '/home/[USER]')
    .replace(/C:\\Users\\[^\\\s]+/gi, 'C:\\Users\\[USER]');
}
