import type { ActionArguments, ActionContext, PageInfo } from '../actions/page-host.ts';
import { badRequest } from '../actions/refusals.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { layoutTable } from './grid.ts';
import {
  MAX_SCAN_ROWS,
  parseTable,
  type ScannedTable,
  scanElementTable,
  scanPageTables,
} from './scan-page-tables.ts';
import type { TableKind } from './table-scan.ts';
import { hasMoreRowsElsewhere, pluralize, tableTitle } from './table-text.ts';

export interface TablePage extends PageInfo {
  readonly ref?: string;
  readonly kind: TableKind;
  readonly name: string;
  readonly columns: readonly string[];
  readonly rows: readonly TablePageRow[];
  readonly offset: number;
  readonly totalRows: number;
  /** Offset of the next page of rows, if there is one. */
  readonly nextOffset?: number;
  readonly declaredRows?: number;
  readonly note?: string;
  /** The whole result as text for the agent. */
  readonly text: string;
}

export interface TablePageRow {
  /** Number of the row below the header rows, starting at 1. */
  readonly index: number;
  /** Position in the whole table, of which the page may contain only a part. */
  readonly position?: number;
  /** Depth in a tree. */
  readonly level?: number;
  readonly cells: readonly string[];
}

export const MAX_TABLE_PAGE_ROWS = 200;
/** Number of rows if the agent does not specify one. */
export const DEFAULT_TABLE_PAGE_ROWS = 50;
/** Limit for the texts of all rows in one result. */
const MAX_TABLE_PAGE_CHARS = 30_000;

/** Reads one page of a table's rows. */
export async function readTable(
  context: ActionContext,
  values: ActionArguments,
): Promise<TablePage> {
  const { host, tab } = context;
  const { ref } = values;
  if (ref !== undefined && (typeof ref !== 'string' || ref === '')) {
    throw badRequest(
      'ref must be a table ref from browser_list_tables (t1) or a ref from the latest browser_snapshot',
    );
  }
  const offset = wholeArgument(values, 'offset', 0, MAX_SCAN_ROWS) ?? 0;
  const limit =
    wholeArgument(values, 'limit', 1, MAX_TABLE_PAGE_ROWS) ??
    Math.min(Math.max(host.tablePageRows, 1), MAX_TABLE_PAGE_ROWS);

  const table = await findTable(context, ref, { mode: 'read', offset, limit });
  const page = cutPage(table, offset, limit);
  const notes = notesOf(table, page);
  const { kind, name, bodyRows: totalRows, declaredRows } = table;
  const { columns, rows, nextOffset } = page;
  return {
    ...host.pageInfo(tab),
    ...(ref !== undefined && { ref }),
    kind,
    name,
    columns,
    rows,
    offset,
    totalRows,
    ...(nextOffset !== undefined && { nextOffset }),
    ...(declaredRows !== undefined && { declaredRows }),
    ...(notes.length > 0 && { note: notes.join(' ') }),
    text: [...describePage(table, page, ref), ...notes].join('\n'),
  };
}

function wholeArgument(
  values: ActionArguments,
  name: 'offset' | 'limit',
  min: number,
  max: number,
): number | undefined {
  const value = values[name];
  if (value === undefined) return undefined;
  const number = Number.isInteger(value) ? Number(value) : Number.NaN;
  if (number >= min && number <= max) return number;
  throw badRequest(`${name} must be a whole number between ${min} and ${max}`);
}

const LIST_FIRST =
  'Call browser_list_tables and use a ref from it, or pass the ref of the table from the latest browser_snapshot.';

async function findTable(
  context: ActionContext,
  ref: string | undefined,
  request: { readonly mode: 'read'; readonly offset: number; readonly limit: number },
): Promise<ScannedTable> {
  const { host, tab } = context;
  const result = await scan();
  const table = parseTable(result.table);
  if (table) return table;
  switch (result.error) {
    case 'stale':
      throw staleTable();
    case 'not-table':
      throw badRequest(`element ${ref} is not a table and holds none. ${LIST_FIRST}`);
    case 'none':
      throw badRequest(
        'there is no table on this page (no table element and no ARIA grid, treegrid or table). Use browser_snapshot to read it.',
      );
    case 'many': {
      const total = Number.isInteger(result.total) ? result.total : 2;
      throw badRequest(`the page has ${total} tables; say which one. ${LIST_FIRST}`);
    }
    default:
      throw new AgentBrowserError(
        'unavailable',
        'the table could not be read; call browser_list_tables and try again.',
      );
  }

  function scan() {
    if (ref === undefined) return scanPageTables(context, request);
    if (/^t\d+$/.test(ref)) {
      const index = Number(ref.slice(1)) - 1;
      const fingerprint = tab.listedTables?.fingerprints[index];
      const isSamePage = tab.listedTables?.url === host.pageInfo(tab).url;
      if (fingerprint === undefined || !isSamePage) throw staleTable();
      return scanPageTables(context, { ...request, index, fingerprint });
    }
    const node = tab.refs.get(ref);
    if (node !== undefined) return scanElementTable(context, { ref, node }, request);
    throw new AgentBrowserError(
      'stale-ref',
      `ref ${ref} is not in this tab's latest snapshot or table list. ${LIST_FIRST}`,
    );
  }

  function staleTable(): AgentBrowserError {
    return new AgentBrowserError(
      'stale-ref',
      `table ${ref} is no longer on the page as it was listed (the page changed or navigated). ${LIST_FIRST}`,
    );
  }
}

interface Page {
  readonly columns: readonly string[];
  readonly rows: readonly TablePageRow[];
  readonly offset: number;
  readonly nextOffset: number | undefined;
  /** True if the page has fewer rows than requested, to limit its size. */
  readonly isTruncated: boolean;
}

function cutPage(table: ScannedTable, offset: number, limit: number): Page {
  const { columns, body } = layoutTable(table, offset);
  const rows: TablePageRow[] = [];
  let size = 0;
  let isTruncated = false;
  for (const [place, cells] of body.slice(0, limit).entries()) {
    size += cells.reduce((sum, text) => sum + text.length + 3, 8);
    isTruncated = size > MAX_TABLE_PAGE_CHARS && place > 0;
    if (isTruncated) break;
    const { position, level } = table.rows[table.headerRows + offset + place] ?? {};
    rows.push({
      index: offset + place + 1,
      ...(position !== undefined && { position }),
      ...(level !== undefined && { level }),
      cells,
    });
  }
  const end = offset + rows.length;
  return { columns, rows, offset, nextOffset: end < table.bodyRows ? end : undefined, isTruncated };
}

function notesOf(
  table: ScannedTable,
  { rows, offset, nextOffset, isTruncated }: Page,
): readonly string[] {
  const { bodyRows, declaredRows, scrollArea, collapsed, truncated } = table;
  const scroll =
    'only the rendered rows were read. Scroll inside the table (browser_scroll with a ref in it) and read it again for other rows';
  const notes: readonly (readonly [applies: boolean, note: string])[] = [
    [
      declaredRows === -1,
      `The table says it has more rows than the page has rendered (virtual scrolling); ${scroll}; the "#" column shows each row's position in the whole table when the page gives it.`,
    ],
    [
      hasMoreRowsElsewhere(table),
      `The table says it has ${declaredRows} rows (header rows included) but only ${bodyRows} are rendered (virtual scrolling); ${scroll}.`,
    ],
    [
      declaredRows !== -1 && !hasMoreRowsElsewhere(table) && scrollArea && nextOffset === undefined,
      'The table sits in its own scroll area; if the site loads rows as you scroll, scroll inside it and read again for more.',
    ],
    [
      collapsed,
      'Some rows are collapsed; their child rows are not rendered. Expand them to read those rows.',
    ],
    [truncated, `Only the first ${MAX_SCAN_ROWS} rows of the table were scanned.`],
    [isTruncated, `This page stopped at ${rows.length} rows to stay under the size limit.`],
    [
      rows.length === 0 && bodyRows > 0,
      `offset ${offset} is past the last row (${bodyRows} rows).`,
    ],
  ];
  return notes.flatMap(([applies, note]) => (applies ? [note] : []));
}

/**
 * Returns a Markdown table, with a title line and, if there are more rows, a line that says how to
 * read them.
 */
function describePage(table: ScannedTable, page: Page, ref: string | undefined): readonly string[] {
  const { columns, rows, offset, nextOffset } = page;
  const range = rows.length > 0 ? `rows ${offset + 1}–${offset + rows.length} of` : 'no rows of';
  const hasPositions = rows.some(({ position }) => position !== undefined);
  const hasLevels = table.kind === 'treegrid' && rows.some(({ level }) => level !== undefined);
  const line = (texts: readonly (string | number)[]) =>
    `| ${texts.map((text) => String(text).replaceAll('|', '\\|')).join(' | ')} |`;
  const names = ['#', ...(hasLevels ? ['level'] : []), ...columns];
  return [
    `Table${ref === undefined ? '' : ` ${ref}`} ${tableTitle(table)} (${pluralize(columns.length, 'column')}): ${range} ${table.bodyRows}.` +
      (hasPositions ? ` "#" is the row's position in the whole table (aria-rowindex).` : ''),
    line(names),
    line(names.map(() => '---')),
    ...rows.map(({ index, position = index, level = '', cells }) =>
      line([position, ...(hasLevels ? [level] : []), ...cells]),
    ),
    ...(nextOffset === undefined
      ? []
      : [
          `More rows: call browser_read_table with${ref === undefined ? '' : ` ref ${ref} and`} offset ${nextOffset}.`,
        ]),
  ];
}
