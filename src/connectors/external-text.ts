import { nonEmptyText } from '../common/records.ts';

const LONGEST_OUTSIDE_TEXT = 500;

/** A server's own words, fit for one line of a log or a list. */
export function externalText(value: unknown): string | undefined {
  return nonEmptyText(value)?.slice(0, LONGEST_OUTSIDE_TEXT).replace(/\s+/g, ' ');
}
