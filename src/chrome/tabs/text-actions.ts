import { isCount, isText } from '../../common/records.ts';
import {
  AgentBrowserError,
  badRequest,
  evaluate,
  type PageAction,
  type PageInfo,
  pageFunction,
  pdfNote,
  READABLE_DOCUMENT,
  readOutline,
  SECRET_FIELDS,
} from '../../page-automation/index.ts';

export interface PageTextResult extends PageInfo {
  readonly text: string;
  readonly offset: number;
  /** The length of the whole text. */
  readonly total: number;
  /** The offset of the next part. Undefined for the last one. */
  readonly nextOffset?: number;
}

export interface FindResult extends PageInfo {
  readonly query: string;
  /** The first matching elements, as lines of a snapshot. */
  readonly matches: readonly string[];
  readonly count: number;
}

const READABLE_TEXT = pageFunction(
  new URL('page/readable-text.ts', import.meta.url),
  READABLE_DOCUMENT,
  SECRET_FIELDS,
);
const MAX_QUERY = 200;
const MAX_FIND_MATCHES = 20;
/** Matches the line of an element with a ref. Plain text may contain anything. */
const ELEMENT_LINE = /^- (?!text: ).*\[ref=e\d+\]/;

/** Returns a part of the page's readable text. */
const pageText: PageAction = async (context, { offset = 0 }): Promise<PageTextResult> => {
  const { host } = context;
  if (!isCount(offset)) {
    throw badRequest('offset must be a whole number of characters, 0 or more');
  }
  const read = await evaluate(context, READABLE_TEXT, []);
  if (!isText(read)) {
    throw new AgentBrowserError(
      'unavailable',
      'the page text could not be read (the page may be navigating). Try again, or read the page as a snapshot.',
    );
  }
  const whole = withoutGaps(read) || ((await pdfNote(context)) ?? '');
  const total = whole.length;
  if (offset > 0 && offset >= total) {
    throw badRequest(`offset ${offset} is past the end of the page text (${total} characters)`);
  }
  const text = whole.slice(offset, offset + host.snapshotMaxChars);
  const nextOffset = offset + text.length;
  return {
    ...context.host.pageInfo(context.tab),
    text,
    offset,
    total,
    ...(nextOffset < total && { nextOffset }),
  };
};

/** Finds elements whose line contains all the words. The refs are those of a new snapshot. */
const find: PageAction = async (context, { query }): Promise<FindResult> => {
  const { tab } = context;
  if (!isText(query) || query.trim() === '' || query.length > MAX_QUERY) {
    throw badRequest(`query must be the words to look for, at most ${MAX_QUERY} characters`);
  }
  const words = folded(query).split(/\s+/).filter(Boolean);
  const { text, refs } = await readOutline(context);
  tab.refs = refs;
  const matching = text
    .split('\n')
    .map((line) => line.trimStart())
    .filter((line) => {
      if (!ELEMENT_LINE.test(line)) return false;
      const searchable = folded(line);
      return words.every((word) => searchable.includes(word));
    });
  const matches = matching.slice(0, MAX_FIND_MATCHES);
  return { ...context.host.pageInfo(context.tab), query, matches, count: matching.length };
};

export const AGENT_TEXT_ACTIONS = { page_text: pageText, find };

function withoutGaps(text: string): string {
  return text
    .replace(/[ \t\u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** Normalizes letter case and character width, so that a search ignores them. */
function folded(text: string): string {
  return text.normalize('NFKC').toLowerCase();
}
