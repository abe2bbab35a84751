/** Argument of the page function `scanTables`. */
export interface TableScanRequest {
  readonly mode: 'list' | 'read';
  /** Number of tables to describe in a list. */
  readonly maxTables: number;
  /** Number of rows to scan in each table, including hidden ones. */
  readonly maxRows: number;
  readonly maxCellChars: number;
  readonly maxNameChars: number;
  /** Number of rows to return for each table in a list, not counting header rows. */
  readonly layoutRows: number;
  /** First row to read. 0 is the first one below the header rows. */
  readonly offset: number;
  readonly limit: number;
  /** Index of the table in the last list. The fingerprint finds the table if it has moved. */
  readonly index?: number;
  readonly fingerprint?: string;
}

export type TableScanResult =
  | {
      readonly tables: readonly TableScan[];
      /** Number of all tables on the page, including those that are not described. */
      readonly total: number;
    }
  | { readonly table: TableScan }
  | { readonly error: 'not-table' | 'gone' | 'stale' | 'none' }
  | { readonly error: 'many'; readonly total: number };

export interface TableScan {
  readonly kind: TableKind;
  readonly name: string;
  /** True if the table is inside another table. */
  readonly nested: boolean;
  readonly headerRows: number;
  /** Number of rows, including header rows. */
  readonly totalRows: number;
  /** True if the table has more rows than were scanned. */
  readonly truncated: boolean;
  /** True if a row can be expanded to show more rows. */
  readonly collapsed: boolean;
  readonly scrollArea: boolean;
  readonly fingerprint: string;
  /** All rows up to the last requested one. Earlier rows are needed for their row spans. */
  readonly rows: readonly TableScanRow[];
  /** Number of rows as declared by the page. -1 if the page does not know it. */
  readonly declaredRows?: number;
}

export type TableKind = 'grid' | 'treegrid' | 'table';

/** A row of a scanned table. The names are short because there can be tens of thousands of rows. */
export interface TableScanRow {
  /** Number of cells. */
  readonly n: number;
  /** Cells that span several rows or columns. */
  readonly s?: readonly (readonly [cell: number, rows: number, columns: number])[];
  /** Texts of the cells, or null for those that were not requested. */
  readonly t?: readonly (string | null)[];
  /** Depth in a tree. */
  readonly l?: number;
  /** Position in the whole table, of which the page may contain only a part. */
  readonly x?: number;
}
