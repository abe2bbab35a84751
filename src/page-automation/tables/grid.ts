import { isText } from '../../common/records.ts';
import type { ScannedTable } from './scan.ts';

/** A table in which every row has a cell in every column: what spans several places stands in each. */
export interface TableGrid {
  /** Their names, from the header rows. */
  readonly columns: readonly string[];
  /** The rows below the header rows, from the wanted one on. */
  readonly body: readonly (readonly string[])[];
}

const MAX_COLUMNS = 200;

interface Covered {
  readonly text: string;
  /** This one included. */
  readonly rows: number;
}

export function layoutTable({ rows, headerRows }: ScannedTable, offset = 0): TableGrid {
  const headers: (readonly string[])[] = [];
  const body: (readonly string[])[] = [];
  let width = 0;
  /** By column, what stands in the row at hand. */
  let line: (Covered | undefined)[] = [];
  for (const [index, { cells, spans, texts }] of rows.entries()) {
    let column = 0;
    for (let cell = 0; cell < cells; cell += 1) {
      while (line[column]) column += 1;
      if (column >= MAX_COLUMNS) break;
      const span = spans.get(cell) ?? { rows: 1, columns: 1 };
      const text = texts[cell];
      const covered = { text: isText(text) ? text : '', rows: span.rows };
      const end = Math.min(column + span.columns, MAX_COLUMNS);
      for (; column < end; column += 1) line[column] ??= covered;
    }
    width = Math.max(width, line.length);
    const target = index < headerRows ? headers : index >= headerRows + offset ? body : undefined;
    target?.push(Array.from(line, (place) => place?.text ?? ''));
    line = line.map((place) =>
      place && place.rows > 1 ? { ...place, rows: place.rows - 1 } : undefined,
    );
    while (line.length > 0 && !line.at(-1)) line.pop();
  }
  return {
    columns: Array.from({ length: width }, (_, column) => nameColumn(headers, column)),
    body: body.map((texts) => Array.from({ length: width }, (_, column) => texts[column] ?? '')),
  };
}

/** What stands above the column, from the top down, each text once. */
function nameColumn(headers: TableGrid['body'], column: number): string {
  const texts = headers.map((texts) => texts[column]).filter(Boolean);
  const parts = texts.filter((text, index) => text !== texts[index - 1]);
  return parts.join(' / ') || `Column ${column + 1}`;
}
