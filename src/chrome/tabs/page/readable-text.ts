import type { readableDocument as ReadableDocument } from '../../../page-automation/secrets/page/readable-document.ts';
import type { secretFields as SecretFields } from '../../../page-automation/secrets/page/secret-fields.ts';

/** Provided by `pageFunction`. */
declare const readableDocument: typeof ReadableDocument;
declare const secretFields: typeof SecretFields;

/**
 * Returns the visible text of the page's main part, or of the whole page if none is marked.
 * Passwords are masked.
 */
export function readableText(): string {
  const main = document.querySelector<HTMLElement>('main, [role=main]');
  const part = main ?? document.querySelector<HTMLElement>('article') ?? document.body;
  return secretFields().hideSecrets(textOf(part));

  /** Returns the text of an element, followed by those of the readable frames inside it. */
  function textOf(element: HTMLElement | undefined): string {
    if (!element) return '';
    const frames = [...element.querySelectorAll('iframe, frame')];
    const inside = frames.map((frame) => textOf(readableDocument(frame)?.body));
    // biome-ignore lint/performance/useDomNodeTextContent: textContent includes hidden text.
    return [element.innerText, ...inside].join('\n');
  }
}
