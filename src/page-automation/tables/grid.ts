import { isText } from '../../common/records.ts';
import type { ScannedTable } from './scan-page-tables.ts';

/**
 * A table with a text in every row and column. The text of a spanning cell appears in all that it
 * covers.
 */
export interface TableGrid {
  /** Column names, from the header rows. */
  readonly columns: readonly string[];
  /** Rows below the header rows, starting at the requested offset. */
  readonly body: readonly (readonly string[])[];
}

const MAX_COLUMNS = 200;

interface Covered {
  readonly text: string;
  /** Number of rows that it still covers, including the current one. */
  readonly rows: number;
}

export function layoutTable({ rows, headerRows }: ScannedTable, offset = 0): TableGrid {
  const headers: (readonly string[])[] = [];
  const body: (readonly string[])[] = [];
  let width = 0;
  /** The cell in each column of the current row. */
  let columnCells: (Covered | undefined)[] = [];
  for (const [index, { cells, spans, texts }] of rows.entries()) {
    let column = 0;
    for (let cell = 0; cell < cells; cell += 1) {
      while (columnCells[column]) column += 1;
      if (column >= MAX_COLUMNS) break;
      const span = spans.get(cell) ?? { rows: 1, columns: 1 };
      const text = texts[cell];
      const spanning = { text: isText(text) ? text : '', rows: span.rows };
      const end = Math.min(column + span.columns, MAX_COLUMNS);
      for (; column < end; column += 1) columnCells[column] ??= spanning;
    }
    width = Math.max(width, columnCells.length);
    const target = index < headerRows ? headers : index >= headerRows + offset ? body : undefined;
    target?.push(Array.from(columnCells, (columnCell) => columnCell?.text ?? ''));
    columnCells = columnCells.map((columnCell) =>
      columnCell && columnCell.rows > 1 ? { ...columnCell, rows: columnCell.rows - 1 } : undefined,
    );
    while (columnCells.length > 0 && !columnCells.at(-1)) columnCells.pop();
  }
  return {
    columns: Array.from({ length: width }, (_, column) => nameColumn(headers, column)),
    body: body.map((texts) => Array.from({ length: width }, (_, column) => texts[column] ?? '')),
  };
}

/** Joins the header texts of a column from top to bottom, without repetitions. */
function nameColumn(headers: TableGrid['body'], column: number): string {
  const texts = headers.map((texts) => texts[column]).filter(Boolean);
  const parts = texts.filter((text, index) => text !== texts[index - 1]);
  return parts.join(' / ') || `Column ${column + 1}`;
}
