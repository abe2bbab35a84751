/** Helper of all page functions that convert coordinates between a page and its frames. */
export const CONTENT_BOX = new URL('page/content-box-of.ts', import.meta.url);
