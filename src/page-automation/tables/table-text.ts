import type { ScannedTable } from './scan.ts';

/** Such as "1 row" and "2 rows". */
export function pluralize(number: number, what: string): string {
  return `${number} ${what}${number === 1 ? '' : 's'}`;
}

/** The kind, and the name if it has one. */
export function tableTitle({ kind, name }: ScannedTable): string {
  return name ? `${kind} ${JSON.stringify(name)}` : kind;
}

/** The page holds only a part of the rows that the table has by its own word. */
export function hasMoreRowsElsewhere({
  declaredRows = 0,
  headerRows,
  bodyRows,
}: ScannedTable): boolean {
  return declaredRows - headerRows > bodyRows;
}
