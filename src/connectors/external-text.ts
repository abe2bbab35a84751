import { nonEmptyText } from '../common/records.ts';

const MAX_LENGTH = 500;

/** Returns a server's text as a single line of limited length, for logs and lists. */
export function externalText(value: unknown): string | undefined {
  return nonEmptyText(value)?.slice(0, MAX_LENGTH).replace(/\s+/g, ' ');
}
