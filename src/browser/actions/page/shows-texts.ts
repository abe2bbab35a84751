/** Whether a person could read the one text on the page now, and not the other. */
export function showsTexts(text: string | null, gone: string | null): boolean {
  // biome-ignore lint/performance/useDomNodeTextContent: nobody reads what is hidden.
  const shown = document.body?.innerText ?? '';
  return (text === null || shown.includes(text)) && (gone === null || !shown.includes(gone));
}
