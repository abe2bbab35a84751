import type { readableDocument as ReadableDocument } from '../../../page-automation/secrets/page/readable-document.ts';

/** Provided by `pageFunction`. */
declare const readableDocument: typeof ReadableDocument;

/** Returns true if the first text is visible on the page and the second is not. */
export function hasExpectedText(text: string | undefined, goneText: string | undefined): boolean {
  const isVisible = (element: Element) =>
    element.checkVisibility() || getComputedStyle(element).display === 'contents';

  /** Returns the visible text, with that in shadow trees and frames, which `innerText` omits. */
  function visibleTextIn(element: HTMLElement): string {
    // biome-ignore lint/performance/useDomNodeTextContent: textContent includes hidden text.
    const texts = [element.innerText];
    // This takes 0.1 s for 500,000 elements.
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_ELEMENT);
    for (let node: Node | null = element; node; node = walker.nextNode()) {
      const { shadowRoot } = node as Element;
      const inside = (shadowRoot ?? readableDocument(node as Element))?.children;
      if (inside)
        texts.push(
          ...[...inside].filter(isVisible).map((part) => visibleTextIn(part as HTMLElement)),
        );
    }
    return texts.join('\n');
  }

  const visibleText = document.body ? visibleTextIn(document.body) : '';
  return (
    (text === undefined || visibleText.includes(text)) &&
    (goneText === undefined || !visibleText.includes(goneText))
  );
}
