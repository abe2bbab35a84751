/** Helper of all page functions that read or fill fields. */
export const SECRET_FIELDS = new URL('page/secret-fields.ts', import.meta.url);
