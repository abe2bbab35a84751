/** What a person would read: the main part of the page where it has one. */
export function readableText(): string {
  const main = document.querySelector<HTMLElement>('main, [role=main]');
  const part = main ?? document.querySelector<HTMLElement>('article') ?? document.body;
  // biome-ignore lint/performance/useDomNodeTextContent: nobody reads what is hidden.
  return part?.innerText ?? '';
}
