import type { ScannedTable } from './scan.ts';

/** Such as "1 row" and "2 rows". */
export function count(number: number, what: string): string {
  return `${number} ${what}${number === 1 ? '' : 's'}`;
}

/** The kind, and the name if it has one. */
export function titleOf({ kind, name }: ScannedTable): string {
  return name ? `${kind} ${JSON.stringify(name)}` : kind;
}

/** The page holds only a part of the rows that the table has by its own word. */
export function declaresMore({ declaredRows = 0, headerRows, bodyRows }: ScannedTable): boolean {
  return declaredRows - headerRows > bodyRows;
}
