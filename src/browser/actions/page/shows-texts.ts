/** Whether a person could read the one text on the page now, and not the other. */
export function showsTexts(text: string | undefined, gone: string | undefined): boolean {
  const isShown = (element: Element) =>
    element.checkVisibility() || getComputedStyle(element).display === 'contents';

  /** With what components draw by themselves, which the text around them does not have. */
  function shownIn(element: HTMLElement): string {
    // biome-ignore lint/performance/useDomNodeTextContent: nobody reads what is hidden.
    const texts = [element.innerText];
    // A list of all elements would take seconds on a page of many.
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_ELEMENT);
    for (let node: Node | null = element; node; node = walker.nextNode()) {
      const drawn = (node as HTMLElement).shadowRoot?.children;
      if (drawn)
        texts.push(...[...drawn].filter(isShown).map((part) => shownIn(part as HTMLElement)));
    }
    return texts.join('\n');
  }

  const shown = document.body ? shownIn(document.body) : '';
  return (
    (text === undefined || shown.includes(text)) && (gone === undefined || !shown.includes(gone))
  );
}
