/** Returns the visible text of the page's main part, or of the whole page if none is marked. */
export function readableText(): string {
  const main = document.querySelector<HTMLElement>('main, [role=main]');
  const part = main ?? document.querySelector<HTMLElement>('article') ?? document.body;
  // biome-ignore lint/performance/useDomNodeTextContent: textContent includes hidden text.
  return part?.innerText ?? '';
}
