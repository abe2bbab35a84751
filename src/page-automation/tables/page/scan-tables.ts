import type {
  TableKind,
  TableScan,
  TableScanAnswer,
  TableScanRequest,
  TableScanRow,
} from '../table-scan.ts';

/** Describes the tables of a page or, called on an element, the table that it is in or holds. */
export function scanTables(this: Window | Element, request: TableScanRequest): TableScanAnswer {
  interface Row {
    readonly element: Element;
    readonly cells: readonly Element[];
    /** Where the spans of its cells end. */
    readonly section: Element;
  }

  const MOST_HEADER_ROWS = 6;
  const MOST_COLUMNS = 1000;
  const MOST_CONTROLS = 5;
  const FINGERPRINT_LENGTH = 200;
  const CANDIDATES = 'table, [role="grid"], [role="treegrid"], [role="table"]';
  const ARIA_TABLES = ['grid', 'treegrid', 'table'];
  const ARIA_CELLS = ['gridcell', 'cell', 'columnheader', 'rowheader'];

  const called = 'nodeType' in this ? this : undefined;
  if (called && !called.isConnected) return { error: 'gone' };
  const page = called ? called.ownerDocument : document;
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

  /** What components have drawn by themselves, which the page around them does not have. */
  function drawnIn(root: Node): readonly ShadowRoot[] {
    const found: ShadowRoot[] = [];
    // A list of all elements would take seconds on a page of many.
    const walker = page.createTreeWalker(root, NodeFilter.SHOW_ELEMENT);
    for (let node: Node | null = root; node; node = walker.nextNode()) {
      const { shadowRoot } = node as Element;
      if (shadowRoot) found.push(shadowRoot, ...drawnIn(shadowRoot));
    }
    return found;
  }

  function findTable(): { readonly table: Element } | Extract<TableScanAnswer, { error: string }> {
    if (called) {
      const table =
        tableAbove(called, true) ?? tables.find((candidate) => called.contains(candidate));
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
        const [down, across] = spansOf(cell, rowsLeft);
        if (down > 1 || across > 1) spans.push([place, down, across]);
        const isWanted = isHeader || (index < to && index + down > from);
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

  /** The first word of its role, since the others are for older readers. */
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
    // It has no box of its own, but what is in it is shown.
    const isOpen = display === 'contents' && visibility === 'visible';
    return !isOpen || (element.parentElement !== null && isHidden(element.parentElement));
  }

  function tableAbove(element: Element, orItself = false): Element | undefined {
    let above = orItself ? element : element.parentElement;
    while (above && !isTable(above)) above = above.parentElement;
    return above ?? undefined;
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

  /** Those that are shown. */
  function rowsOf(table: Element, enough = Number.POSITIVE_INFINITY) {
    const elements = isNative(table)
      ? table.rows
      : [...table.querySelectorAll('[role="row"]')].filter((row) => tableAbove(row) === table);
    const rows: Row[] = [];
    let seen = 0;
    for (const element of elements) {
      if (seen === request.maxRows) return { rows, truncated: true };
      seen += 1;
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
      if (rows.length === enough) break;
    }
    return { rows, truncated: false };
  }

  function rowAbove(cell: Element): Element | undefined {
    for (let above = cell.parentElement; above; above = above.parentElement) {
      if (isTable(above)) return undefined;
      if (roleOf(above) === 'row') return above;
    }
    return undefined;
  }

  function countHeaderRows(rows: readonly Row[]): number {
    const leading = (holds: (row: Row) => boolean) => {
      const other = rows.findIndex((row) => !holds(row));
      return other === -1 ? rows.length : other;
    };
    const inHead = leading(({ section }) => section.localName.toLowerCase() === 'thead');
    if (inHead > 0) return Math.min(inHead, MOST_HEADER_ROWS);
    const headings = leading(({ cells }) => cells.length > 0 && cells.every(isHeading));
    // Made of nothing else, it is a list of names and values.
    if (headings === rows.length && rows.length > 1) return 1;
    return Math.min(headings, MOST_HEADER_ROWS);
  }

  function isHeading(cell: Element): boolean {
    const role = roleOf(cell);
    return role === 'columnheader' || (role === '' && cell.localName.toLowerCase() === 'th');
  }

  function spansOf(cell: Element, rowsLeft: number): readonly [down: number, across: number] {
    const isNativeCell = /^t[dh]$/i.test(cell.localName);
    const prefix = isNativeCell ? '' : 'aria-';
    const down = numberOf(cell, `${prefix}rowspan`, 1);
    const across = numberOf(cell, `${prefix}colspan`, 1);
    const isToEnd = isNativeCell && down === 0;
    return [
      isToEnd ? rowsLeft : Math.min(Math.max(down, 1), rowsLeft),
      Math.min(Math.max(across, 1), MOST_COLUMNS),
    ];
  }

  function numberOf(element: Element, attribute: string, fallback: number): number {
    const number = Number.parseInt(element.getAttribute(attribute) ?? '', 10);
    return Number.isNaN(number) ? fallback : number;
  }

  function textOf(cell: Element): string {
    const clipped = (text: string | null | undefined) => clip(text ?? '', request.maxCellChars);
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
    // The browser counts all that could be chosen as shown.
    for (const select of cell.querySelectorAll('select')) {
      if (!isHidden(select)) text = text.replace(read(select), () => chosenIn(select));
    }
    return text;
  }

  function read(element: Element): string {
    const parts = drawnIn(element).flatMap((drawn) => [...drawn.children]);
    return [element, ...parts.filter((part) => !isHidden(part))]
      .map((part) =>
        // biome-ignore lint/performance/useDomNodeTextContent: what an element hides is not to be read.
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
    return [...controls].slice(0, MOST_CONTROLS).map(valueOfControl).join(' ');
  }

  function valueOfControl(control: Control): string {
    if ('selectedOptions' in control) return chosenIn(control);
    if (control.type === 'checkbox' || control.type === 'radio') {
      return 'checked' in control && control.checked ? '[x]' : '[ ]';
    }
    // A password never leaves the page.
    return control.type === 'password' && control.value ? '••••••' : control.value;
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
