import type { secretFields as SecretFields } from '../../../page-automation/secrets/page/secret-fields.ts';

/** Provided by `pageFunction`. */
declare const secretFields: typeof SecretFields;

/**
 * Returns the visible text of the page's main part, or of the whole page if none is marked.
 * Passwords are masked.
 */
export function readableText(): string {
  const main = document.querySelector<HTMLElement>('main, [role=main]');
  const part = main ?? document.querySelector<HTMLElement>('article') ?? document.body;
  // biome-ignore lint/performance/useDomNodeTextContent: textContent includes hidden text.
  return secretFields().hideSecrets(part?.innerText ?? '');
}
