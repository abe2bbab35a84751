/** Helper of all page functions that read frames. */
export const READABLE_DOCUMENT = new URL('page/readable-document.ts', import.meta.url);
