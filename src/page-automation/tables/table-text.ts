import type { ScannedTable } from './scan-page-tables.ts';

/** Returns for example "1 row" or "2 rows". */
export function pluralize(number: number, what: string): string {
  return `${number} ${what}${number === 1 ? '' : 's'}`;
}

/** Returns the kind of the table, with its name if it has one. */
export function tableTitle({ kind, name }: ScannedTable): string {
  return name ? `${kind} ${JSON.stringify(name)}` : kind;
}

/** Returns true if the table declares more rows than the page contains. */
export function hasMoreRowsElsewhere({
  declaredRows = 0,
  headerRows,
  bodyRows,
}: ScannedTable): boolean {
  return declaredRows - headerRows > bodyRows;
}
