import type { readableDocument as ReadableDocument } from '../../secrets/page/readable-document.ts';
import type { secretFields as SecretFields } from '../../secrets/page/secret-fields.ts';
import type {
  TableKind,
  TableScan,
  TableScanRequest,
  TableScanResult,
  TableScanRow,
} from '../table-scan.ts';

/** Provided by `pageFunction`. */
declare const readableDocument: typeof ReadableDocument;
declare const secretFields: typeof SecretFields;

/**
 * Describes the tables of a page. Called on an element, describes the table around or inside it.
 */
export function scanTables(this: Window | Element, request: TableScanRequest): TableScanResult {
  interface Row {
    readonly element: Element;
    readonly cells: readonly Element[];
    /** The row group, at whose end the row spans of the cells end. */
    readonly section: Element;
  }

  const MAX_HEADER_ROWS = 6;
  const MAX_COLUMNS = 1000;
  const MAX_CONTROLS = 5;
  const FINGERPRINT_LENGTH = 200;
  const CANDIDATES = 'table, [role="grid"], [role="treegrid"], [role="table"]';
  const ARIA_TABLES = ['grid', 'treegrid', 'table'];
  const ARIA_CELLS = ['gridcell', 'cell', 'columnheader', 'rowheader'];

  const startElement = 'nodeType' in this ? this : undefined;
  const { isSecret, hideSecrets } = secretFields();
  if (startElement && !startElement.isConnected) return { error: 'gone' };
  const page = startElement ? startElement.ownerDocument : document;
  const tables = candidatesIn(page).filter((element) => isTable(element) && !isHidden(element));
  if (request.mode === 'list') {
    const described = tables.slice(0, request.maxTables);
    return { tables: described.map(describe), total: tables.length };
  }
  const found = findTable();
  return 'error' in found ? found : { table: describe(found.table) };

  function candidatesIn(root: ParentNode): readonly Element[] {
    return [root, ...drawnIn(root)].flatMap((part) => [...part.querySelectorAll(CANDIDATES)]);
  }

  /** Returns all open shadow roots and readable frames inside a node, also nested ones. */
  function drawnIn(root: Node): readonly (ShadowRoot | Document)[] {
    const found: (ShadowRoot | Document)[] = [];
    // This takes 0.1 s for 500,000 elements.
    const walker = page.createTreeWalker(root, NodeFilter.SHOW_ELEMENT);
    for (let node: Node | null = root; node; node = walker.nextNode()) {
      const inside = (node as Element).shadowRoot ?? readableDocument(node as Element);
      if (inside) found.push(inside, ...drawnIn(inside));
    }
    return found;
  }

  function findTable(): { readonly table: Element } | Extract<TableScanResult, { error: string }> {
    if (startElement) {
      const table =
        tableAbove(startElement, true) ??
        tables.find((candidate) => startElement.contains(candidate));
      return table ? { table } : { error: 'not-table' };
    }
    const [first] = tables;
    if (request.index !== undefined) {
      const listed = tables[request.index];
      const isListed = (table: Element) => fingerprintOf(table) === request.fingerprint;
      const table = listed && isListed(listed) ? listed : tables.find(isListed);
      return table ? { table } : { error: 'stale' };
    }
    if (!first) return { error: 'none' };
    return tables.length > 1 ? { error: 'many', total: tables.length } : { table: first };
  }

  function describe(table: Element): TableScan {
    const { rows, truncated } = rowsOf(table);
    const headerRows = countHeaderRows(rows);
    const isList = request.mode === 'list';
    const from = headerRows + (isList ? 0 : request.offset);
    const to = from + (isList ? 0 : request.limit);
    const end = isList ? headerRows + request.layoutRows : to;
    const declaredRows = numberOf(table, 'aria-rowcount', 0);

    const sectionEnds: number[] = [];
    for (let index = rows.length - 1; index >= 0; index -= 1) {
      const goesOn = rows[index]?.section === rows[index + 1]?.section;
      sectionEnds[index] = (goesOn && sectionEnds[index + 1]) || index + 1;
    }

    const describeRow = ({ element, cells }: Row, index: number): TableScanRow => {
      const isHeader = index < headerRows;
      const sectionEnd = sectionEnds[index] ?? rows.length;
      const rowsLeft = (isHeader ? Math.min(sectionEnd, headerRows) : sectionEnd) - index;
      const spans: [number, number, number][] = [];
      const texts = cells.map((cell, place) => {
        const [rowSpan, columnSpan] = spansOf(cell, rowsLeft);
        if (rowSpan > 1 || columnSpan > 1) spans.push([place, rowSpan, columnSpan]);
        const isWanted = isHeader || (index < to && index + rowSpan > from);
        return isWanted ? textOf(cell) : null;
      });
      const level = numberOf(element, 'aria-level', 0);
      const position = numberOf(element, 'aria-rowindex', 0);
      return {
        n: cells.length,
        ...(spans.length > 0 && { s: spans }),
        ...(texts.some((text) => text !== null) && { t: texts }),
        ...(level > 0 && { l: level }),
        ...(position > 0 && { x: position }),
      };
    };

    return {
      kind: kindOf(table),
      name: nameOf(table),
      nested: tableAbove(table) !== undefined,
      headerRows,
      totalRows: rows.length,
      truncated,
      collapsed: rows.some(
        ({ element }) => element.getAttribute('aria-expanded')?.toLowerCase() === 'false',
      ),
      scrollArea: isInScrollArea(table),
      fingerprint: fingerprintOf(table),
      rows: rows.slice(0, end).map(describeRow),
      ...((declaredRows === -1 || declaredRows > 0) && { declaredRows }),
    };
  }

  /** Returns the first role. Further ones are fallbacks for older screen readers. */
  function roleOf(element: Element): string {
    return element.getAttribute('role')?.trim().toLowerCase().split(/\s/, 1)[0] ?? '';
  }

  function isNative(table: Element): table is HTMLTableElement {
    return table.localName.toLowerCase() === 'table';
  }

  function isTable(element: Element): boolean {
    const role = roleOf(element);
    return isNative(element)
      ? role !== 'presentation' && role !== 'none'
      : ARIA_TABLES.includes(role);
  }

  function isHidden(element: Element): boolean {
    if (element.checkVisibility({ visibilityProperty: true })) return false;
    const { display, visibility } = getComputedStyle(element);
    // An element with `display: contents` has no box, but its content is visible.
    const isOpen = display === 'contents' && visibility === 'visible';
    return !isOpen || (element.parentElement !== null && isHidden(element.parentElement));
  }

  function tableAbove(element: Element, includeSelf = false): Element | undefined {
    let ancestor = includeSelf ? element : element.parentElement;
    while (ancestor && !isTable(ancestor)) ancestor = ancestor.parentElement;
    return ancestor ?? undefined;
  }

  function kindOf(table: Element): TableKind {
    const role = roleOf(table);
    return role === 'grid' || role === 'treegrid' ? role : 'table';
  }

  function nameOf(table: Element): string {
    const root = table.getRootNode() as Document | ShadowRoot;
    const label = table.getAttribute('aria-label');
    const labels = (table.getAttribute('aria-labelledby') ?? '')
      .split(/\s+/)
      .flatMap((id) => root.getElementById(id)?.textContent ?? []);
    const caption = isNative(table) ? table.caption?.textContent : undefined;
    const name = label || (labels.length > 0 ? labels.join(' ') : caption);
    return clip(name ?? table.getAttribute('title') ?? '', request.maxNameChars);
  }

  function fingerprintOf(table: Element): string {
    const [first] = rowsOf(table, 1).rows;
    const texts = first?.cells.map(textOf).join('\u241f') ?? '';
    return `${kindOf(table)}|${nameOf(table)}|${texts.slice(0, FINGERPRINT_LENGTH)}`;
  }

  /** Returns the visible rows, up to a limit. */
  function rowsOf(table: Element, limit = Number.POSITIVE_INFINITY) {
    const elements = isNative(table)
      ? table.rows
      : [...table.querySelectorAll('[role="row"]')].filter((row) => tableAbove(row) === table);
    const rows: Row[] = [];
    let scannedRows = 0;
    for (const element of elements) {
      if (scannedRows === request.maxRows) return { rows, truncated: true };
      scannedRows += 1;
      if (isHidden(element)) continue;
      rows.push(
        isNative(table)
          ? {
              element,
              cells: [...(element as HTMLTableRowElement).cells],
              section: element.parentElement ?? table,
            }
          : {
              element,
              cells: [...element.querySelectorAll('[role]')].filter(
                (cell) => ARIA_CELLS.includes(roleOf(cell)) && rowAbove(cell) === element,
              ),
              section: element.closest('[role="rowgroup"]') ?? table,
            },
      );
      if (rows.length === limit) break;
    }
    return { rows, truncated: false };
  }

  function rowAbove(cell: Element): Element | undefined {
    for (let ancestor = cell.parentElement; ancestor; ancestor = ancestor.parentElement) {
      if (isTable(ancestor)) return undefined;
      if (roleOf(ancestor) === 'row') return ancestor;
    }
    return undefined;
  }

  function countHeaderRows(rows: readonly Row[]): number {
    const countLeading = (matches: (row: Row) => boolean) => {
      const other = rows.findIndex((row) => !matches(row));
      return other === -1 ? rows.length : other;
    };
    const inHead = countLeading(({ section }) => section.localName.toLowerCase() === 'thead');
    if (inHead > 0) return Math.min(inHead, MAX_HEADER_ROWS);
    const headings = countLeading(({ cells }) => cells.length > 0 && cells.every(isHeading));
    // If all rows consist of headings, only the first one is a header row.
    if (headings === rows.length && rows.length > 1) return 1;
    return Math.min(headings, MAX_HEADER_ROWS);
  }

  function isHeading(cell: Element): boolean {
    const role = roleOf(cell);
    return role === 'columnheader' || (role === '' && cell.localName.toLowerCase() === 'th');
  }

  function spansOf(cell: Element, rowsLeft: number): readonly [down: number, across: number] {
    const isNativeCell = /^t[dh]$/i.test(cell.localName);
    const prefix = isNativeCell ? '' : 'aria-';
    const rowSpan = numberOf(cell, `${prefix}rowspan`, 1);
    const columnSpan = numberOf(cell, `${prefix}colspan`, 1);
    const isToEnd = isNativeCell && rowSpan === 0;
    return [
      isToEnd ? rowsLeft : Math.min(Math.max(rowSpan, 1), rowsLeft),
      Math.min(Math.max(columnSpan, 1), MAX_COLUMNS),
    ];
  }

  function numberOf(element: Element, attribute: string, fallback: number): number {
    const number = Number.parseInt(element.getAttribute(attribute) ?? '', 10);
    return Number.isNaN(number) ? fallback : number;
  }

  function textOf(cell: Element): string {
    const clipped = (text: string | null | undefined) =>
      clip(hideSecrets(text ?? ''), request.maxCellChars);
    return (
      clipped(shownIn(cell)) ||
      clipped(controlsIn(cell)) ||
      clipped(cell.querySelector('img[alt]')?.getAttribute('alt')) ||
      clipped(cell.getAttribute('aria-label')) ||
      clipped(cell.getAttribute('title'))
    );
  }

  function shownIn(cell: Element): string {
    let text = read(cell);
    // `innerText` includes all options of a select, not only the selected ones.
    for (const select of cell.querySelectorAll('select')) {
      if (!isHidden(select)) text = text.replace(read(select), () => chosenIn(select));
    }
    return text;
  }

  function read(element: Element): string {
    const parts = drawnIn(element).flatMap((drawn) => [...drawn.children]);
    return [element, ...parts.filter((part) => !isHidden(part))]
      .map((part) =>
        // biome-ignore lint/performance/useDomNodeTextContent: textContent includes hidden text.
        'innerText' in part ? String(part.innerText) : (part.textContent ?? ''),
      )
      .join(' ');
  }

  function chosenIn(select: HTMLSelectElement): string {
    return [...select.selectedOptions].map((option) => option.text).join(' ');
  }

  type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

  function controlsIn(cell: Element): string {
    const controls = cell.querySelectorAll<Control>(
      'input:not([type="hidden" i]), select, textarea',
    );
    return [...controls].slice(0, MAX_CONTROLS).map(valueOfControl).join(' ');
  }

  function valueOfControl(control: Control): string {
    if ('selectedOptions' in control) return chosenIn(control);
    if (control.type === 'checkbox' || control.type === 'radio') {
      return 'checked' in control && control.checked ? '[x]' : '[ ]';
    }
    return control.value && isSecret(control) ? '••••••' : control.value;
  }

  function clip(text: string, length: number): string {
    const plain = text.replace(/\s+/g, ' ').trim();
    return plain.length > length ? `${plain.slice(0, length)}…` : plain;
  }

  function isInScrollArea(table: Element): boolean {
    let area: Element | null = table;
    for (let steps = 0; area && steps <= 3; steps += 1, area = area.parentElement) {
      const scrolls = /auto|scroll/.test(getComputedStyle(area).overflowY);
      if (scrolls && area.scrollHeight > area.clientHeight + 1) return true;
    }
    return false;
  }
}
