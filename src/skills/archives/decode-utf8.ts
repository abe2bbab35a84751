/** Throws for bytes that are not UTF-8. A byte-order mark is left out. */
export function decodeUtf8(bytes: Uint8Array): string {
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
}
