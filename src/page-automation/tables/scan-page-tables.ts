import { isRecord, isText } from '../../common/records.ts';
import {
  callOnWindow,
  type ElementRef,
  functionCall,
  isNodeGone,
  resolveElement,
} from '../actions/elements.ts';
import { pageFunction } from '../actions/page-function.ts';
import { type ActionContext, type CommandResult, sendCommand } from '../actions/page-host.ts';
import { AgentBrowserError } from '../agent-browser-error.ts';
import { READABLE_DOCUMENT } from '../secrets/readable-document.ts';
import { SECRET_FIELDS } from '../secrets/secret-fields.ts';
import type { TableKind, TableScanRequest } from './table-scan.ts';

export const MAX_SCAN_ROWS = 50_000;
const LIMITS = {
  maxTables: 50,
  maxRows: MAX_SCAN_ROWS,
  maxCellChars: 300,
  maxNameChars: 120,
  /** Rows to read for finding out how many columns a listed table has. */
  layoutRows: 20,
  offset: 0,
  limit: 0,
} as const;

const TABLE_PAGE_FUNCTION = pageFunction(
  new URL('page/scan-tables.ts', import.meta.url),
  READABLE_DOCUMENT,
  SECRET_FIELDS,
);

type ScanRequest = Pick<TableScanRequest, 'mode'> & Partial<TableScanRequest>;

/** Scans the page for tables. The result comes from the page and must be checked. */
export async function scanPageTables(
  context: ActionContext,
  request: ScanRequest,
): Promise<Readonly<Record<string, unknown>>> {
  const values = [{ ...LIMITS, ...request }];
  return resultIn(await callOnWindow(context, TABLE_PAGE_FUNCTION, values));
}

/** Scans the table that contains the element, or that the element contains. */
export async function scanElementTable(
  context: ActionContext,
  element: ElementRef,
  request: ScanRequest,
): Promise<Readonly<Record<string, unknown>>> {
  const goneError = () =>
    new AgentBrowserError(
      'stale-ref',
      `element ${element.ref} is no longer on the page. Call browser_snapshot or browser_list_tables and use a ref from it.`,
    );
  const rethrow = (error: unknown): never => {
    const isStale = error instanceof AgentBrowserError && error.code === 'stale-ref';
    throw isStale || isNodeGone(error) ? goneError() : error;
  };
  const { objectId } = await resolveElement(context, element).catch(rethrow);
  const call = { objectId, ...functionCall(TABLE_PAGE_FUNCTION, [{ ...LIMITS, ...request }]) };
  const scanned = resultIn(
    await sendCommand(context, 'Runtime.callFunctionOn', call).catch(rethrow),
  );
  if (scanned.error === 'gone') throw goneError();
  return scanned;
}

function resultIn({ exceptionDetails, result }: CommandResult<'Runtime.callFunctionOn'>) {
  if (exceptionDetails) {
    throw new AgentBrowserError(
      'unavailable',
      'the page could not be read for tables (it may be navigating). Call browser_snapshot, then try again.',
    );
  }
  return isRecord(result.value) ? result.value : {};
}

/** A table with the requested rows. */
export interface ScannedTable {
  readonly kind: TableKind;
  readonly name: string;
  readonly nested: boolean;
  readonly headerRows: number;
  readonly bodyRows: number;
  readonly truncated: boolean;
  readonly collapsed: boolean;
  readonly scrollArea: boolean;
  readonly fingerprint: string;
  readonly rows: readonly ScannedRow[];
  /**
   * Total number of rows including header rows, as declared by the page. -1 if the page does not
   * know it.
   */
  readonly declaredRows: number | undefined;
}

export interface ScannedRow {
  readonly cells: number;
  /** Maps the index of a cell in its row to its spans. */
  readonly spans: ReadonlyMap<number, CellSpan>;
  readonly texts: readonly unknown[];
  readonly level: number | undefined;
  readonly position: number | undefined;
}

export interface CellSpan {
  readonly rows: number;
  readonly columns: number;
}

export function parseTable(value: unknown): ScannedTable | undefined {
  if (!isRecord(value)) return undefined;
  const { kind, name, fingerprint, rows, declaredRows } = value;
  const headerRows = wholeNumber(value.headerRows, 0);
  const declared = wholeNumber(declaredRows, -1, 0);
  return {
    kind: kind === 'grid' || kind === 'treegrid' ? kind : 'table',
    name: isText(name) ? name : '',
    nested: value.nested === true,
    headerRows,
    bodyRows: Math.max(0, wholeNumber(value.totalRows, 0) - headerRows),
    truncated: value.truncated === true,
    collapsed: value.collapsed === true,
    scrollArea: value.scrollArea === true,
    fingerprint: isText(fingerprint) ? fingerprint : '',
    rows: Array.isArray(rows) ? rows.map(parseRow) : [],
    declaredRows: declared === 0 ? undefined : declared,
  };
}

const NO_SPANS: ReadonlyMap<number, CellSpan> = new Map();

function parseRow(value: unknown): ScannedRow {
  const { n, s, t, l, x } = isRecord(value) ? value : {};
  return {
    cells: wholeNumber(n, 0),
    spans: Array.isArray(s) ? new Map(s.flatMap(parseSpan)) : NO_SPANS,
    texts: Array.isArray(t) ? t : [],
    level: wholeNumber(l, 0) || undefined,
    position: wholeNumber(x, 0) || undefined,
  };
}

function parseSpan(value: unknown): readonly (readonly [number, CellSpan])[] {
  if (!Array.isArray(value) || value.length < 3) return [];
  const [cell, rows, columns] = value;
  return [
    [wholeNumber(cell, 0), { rows: wholeNumber(rows, 1, 1), columns: wholeNumber(columns, 1, 1) }],
  ];
}

/** Returns the fallback unless the value is an integer of at least `min`. */
function wholeNumber(value: unknown, min: number, fallback = min): number {
  return Number.isSafeInteger(value) && Number(value) >= min ? Number(value) : fallback;
}
