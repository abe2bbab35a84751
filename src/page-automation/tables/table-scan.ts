/** What the app asks of the function that looks for tables in a page. */
export interface TableScanRequest {
  readonly mode: 'list' | 'read';
  /** Described in a list. */
  readonly maxTables: number;
  /** Looked at in each table, hidden ones too. */
  readonly maxRows: number;
  readonly maxCellChars: number;
  readonly maxNameChars: number;
  /** Below the header rows, of each table in a list. */
  readonly layoutRows: number;
  /** The first row to read, from 0, below the header rows. */
  readonly offset: number;
  readonly limit: number;
  /** Where a listed table was among the others, and how it is known again when it has moved. */
  readonly index?: number;
  readonly fingerprint?: string;
}

export type TableScanAnswer =
  | {
      readonly tables: readonly TableScan[];
      /** With those that were not described. */
      readonly total: number;
    }
  | { readonly table: TableScan }
  | { readonly error: 'not-table' | 'gone' | 'stale' | 'none' }
  | { readonly error: 'many'; readonly total: number };

export interface TableScan {
  readonly kind: TableKind;
  readonly name: string;
  /** In a cell of another table. */
  readonly nested: boolean;
  readonly headerRows: number;
  /** Header rows included. */
  readonly totalRows: number;
  /** It has more rows than were looked at. */
  readonly truncated: boolean;
  /** Some row can be opened to show more. */
  readonly collapsed: boolean;
  readonly scrollArea: boolean;
  readonly fingerprint: string;
  /** From the first one to the last that was asked for, so that all spans can be placed. */
  readonly rows: readonly TableScanRow[];
  /** What the page says; -1 when it does not know either. */
  readonly declaredRows?: number;
}

export type TableKind = 'grid' | 'treegrid' | 'table';

/** There may be tens of thousands of them, so the names are short. */
export interface TableScanRow {
  /** The number of its cells. */
  readonly n: number;
  /** Which cells cover more than one place, and how many rows and columns. */
  readonly s?: readonly (readonly [cell: number, rows: number, columns: number])[];
  /** The texts of its cells, as far as they were asked for. */
  readonly t?: readonly (string | null)[];
  /** Its depth in a tree. */
  readonly l?: number;
  /** Its place in the whole table, of which the page may hold only a part. */
  readonly x?: number;
}
