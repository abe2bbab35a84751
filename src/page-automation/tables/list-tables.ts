import type { ActionArguments, ActionContext, PageInfo } from '../actions/page-host.ts';
import { layoutTable } from './grid.ts';
import { parseTable, type ScannedTable, scanPageTables } from './scan-page-tables.ts';
import type { TableKind } from './table-scan.ts';
import { hasMoreRowsElsewhere, pluralize, tableTitle } from './table-text.ts';

export interface TableListing extends PageInfo {
  readonly tables: readonly TableListEntry[];
  /** Number of tables on the page that are not listed. */
  readonly more?: number;
  /** The whole result as text for the agent. */
  readonly text: string;
}

export interface TableListEntry {
  /** Ref such as "t1", which is valid until the next listing. */
  readonly ref: string;
  readonly kind: TableKind;
  readonly name: string;
  readonly rows: number;
  readonly columns: number;
  /** Names of the first columns. */
  readonly headers: readonly string[];
  readonly nested: boolean;
  readonly declaredRows?: number;
}

const LISTED_COLUMNS = 8;

export async function listTables(
  context: ActionContext,
  _values: ActionArguments,
): Promise<TableListing> {
  const { host, tab } = context;
  const result = await scanPageTables(context, { mode: 'list' });
  const tables = Array.isArray(result.tables)
    ? result.tables.flatMap((table) => parseTable(table) ?? [])
    : [];
  const info = host.pageInfo(tab);
  tab.listedTables = { url: info.url, fingerprints: tables.map((table) => table.fingerprint) };

  const more = Number.isInteger(result.total) ? Number(result.total) - tables.length : 0;
  const entries = tables.map(describeTable);
  const lines = entries.map(({ entry, line }) => `- ${entry.ref} ${line}`);
  return {
    ...info,
    tables: entries.map(({ entry }) => entry),
    ...(more > 0 && { more }),
    text:
      tables.length === 0
        ? 'No tables on this page (no table elements and no ARIA grid, treegrid or table). Use browser_snapshot to read it.'
        : [
            `${pluralize(tables.length, 'table')} on the page:`,
            ...lines,
            ...(more > 0 ? [`… and ${more} more not listed.`] : []),
            'Read one with browser_read_table and its ref.',
          ].join('\n'),
  };
}

function describeTable(
  table: ScannedTable,
  index: number,
): { readonly entry: TableListEntry; readonly line: string } {
  const { kind, name, bodyRows, nested, headerRows, declaredRows } = table;
  const { columns } = layoutTable(table);
  const headers = headerRows > 0 ? columns.slice(0, LISTED_COLUMNS) : [];
  const size = `${pluralize(bodyRows, 'row')} × ${pluralize(columns.length, 'column')}`;
  const names = [...headers, ...(columns.length > headers.length ? ['…'] : [])].join(', ');
  return {
    entry: {
      ref: `t${index + 1}`,
      kind,
      name,
      rows: bodyRows,
      columns: columns.length,
      headers,
      nested,
      ...(declaredRows !== undefined && { declaredRows }),
    },
    line: [
      tableTitle(table),
      nested ? ' (inside another table)' : '',
      `: ${size}`,
      describeDeclared(table),
      headers.length > 0 ? `; columns: ${names}` : '',
    ].join(''),
  };
}

function describeDeclared(table: ScannedTable): string {
  if (table.declaredRows === -1) return ' (more rows than rendered; total unknown)';
  if (!hasMoreRowsElsewhere(table)) return '';
  return ` (${table.declaredRows} rows declared; only rendered rows can be read)`;
}
