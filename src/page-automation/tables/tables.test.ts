import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { ORDERS_PAGE } from '../../../peers/web-sites/pages.ts';
import { AGENT_SNAPSHOT_ACTIONS } from '../snapshot/snapshot.ts';
import { createTestPages } from '../test-pages.ts';
import { AGENT_TABLE_ACTIONS } from './table-actions.ts';

const { list_tables: listTables, read_table: readTable } = AGENT_TABLE_ACTIONS;
const pages = createTestPages();
after(pages.end);

/** Builds the rows of a table from text, with one row per line and "|" between cells. */
const table = (lines: string, cell = 'td') =>
  lines
    .trim()
    .split('\n')
    .map(
      (line) =>
        `<tr>${line
          .split('|')
          .map((text) => `<${cell}>${text.trim()}</${cell}>`)
          .join('')}</tr>`,
    )
    .join('');

test('lists a table with its size and reads it page by page', async () => {
  const page = await pages.open(ORDERS_PAGE);
  const listing = await page.run(listTables);
  assert.deepEqual(listing.tables, [
    {
      ref: 't1',
      kind: 'table',
      name: 'Orders of May',
      rows: 120,
      columns: 3,
      headers: ['Number', 'Goods / Kind', 'Goods / Price'],
      nested: false,
    },
  ]);
  assert.equal(
    listing.text,
    `1 table on the page:
- t1 table "Orders of May": 120 rows × 3 columns; columns: Number, Goods / Kind, Goods / Price
Read one with browser_read_table and its ref.`,
  );

  const first = await page.run(readTable, { ref: 't1' });
  assert.deepEqual([first.rows.length, first.nextOffset, first.totalRows], [50, 50, 120]);
  assert.deepEqual(first.rows[0], { index: 1, cells: ['1', 'Tea | green', '3'] });
  const lines = first.text.split('\n');
  assert.deepEqual(lines.slice(0, 4), [
    'Table t1 table "Orders of May" (3 columns): rows 1–50 of 120.',
    '| # | Number | Goods / Kind | Goods / Price |',
    '| --- | --- | --- | --- |',
    '| 1 | 1 | Tea \\| green | 3 |',
  ]);
  assert.equal(lines.at(-1), 'More rows: call browser_read_table with ref t1 and offset 50.');

  const last = await page.run(readTable, { offset: 100 });
  assert.deepEqual(
    [last.rows.length, last.rows.at(-1)?.index, last.nextOffset],
    [20, 120, undefined],
  );
  const beyond = await page.run(readTable, { offset: 120 });
  assert.equal(beyond.note, 'offset 120 is past the last row (120 rows).');
  assert.match(beyond.text, /no rows of 120\./);
  for (const values of [
    { offset: 50_001 },
    { offset: 0.5 },
    { limit: 0 },
    { limit: 201 },
    { ref: 1 },
  ]) {
    await assert.rejects(page.run(readTable, values), { code: 'bad-request' });
  }
});

test('reads the visible text of each cell, and repeats it wherever the cell spans', async () => {
  const page = await pages.open(`<table>
    <tr><th>Item</th><th>State</th><th></th></tr>
    <tbody><tr><td rowspan="0">Tea <i hidden>secret</i></td><td><i hidden>no</i><input type="checkbox" checked></td>
        <td><input type="password" value="word"><input type="hidden" value="no"></td></tr>
      <tr><td colspan="2"><select><option>a<option selected>b</select> </td></tr>
      <tr hidden><td>nothing</td></tr></tbody>
    <tbody><tr><td><img alt="Cup"></td><td title="Told">
      <textarea>free</textarea></td><td aria-label="Label"></td></tr>
      <tr><td><input autocomplete="new-password" value="word"></td></tr></tbody></table>`);
  const { columns, rows } = await page.run(readTable);
  assert.deepEqual(columns, ['Item', 'State', 'Column 3']);
  assert.deepEqual(
    rows.map(({ cells }) => cells),
    [
      ['Tea', '[x]', '••••••'],
      ['Tea', 'b', 'b'],
      ['Cup', 'free', 'Label'],
      ['••••••', '', ''],
    ],
  );
  // Starts in the middle of a cell that spans several rows.
  const [second] = (await page.run(readTable, { offset: 1, limit: 1 })).rows;
  assert.deepEqual(second?.cells, ['Tea', 'b', 'b']);
});

test('finds tables made of ARIA roles, but not those for layout', async () => {
  const page = await pages.open(`
    <table role="presentation">${table('a | b')}</table><table hidden>${table('a')}</table>
    <div role="treegrid" aria-label="Files" aria-rowcount="-1">
      <div role="row"><b role="columnheader">Name</b></div>
      <div role="row" aria-level="1" aria-rowindex="7" aria-expanded="false"><b role="gridcell">src</b></div>
    </div>
    <table aria-labelledby="none">${table('k\nv\nw', 'th')}
      <tr><td><table title="Inner">${table('x')}</table></td></tr></table>
    <table>${table('1\n2\n3\n4\n5\n6\n7\n8', 'th')}</table>
    <div role="grid" style="display: grid"><div role="row" style="display: contents">
      <b role="cell">a</b><b role="cell">b</b></div></div>
    <iframe srcdoc="<table title=Framed><td>1"></iframe>
    <iframe height=0 srcdoc="<table><td>1"></iframe><x-table></x-table><script>
      const part = (host, html) => { host.attachShadow({ mode: 'open' }).innerHTML = html; };
      const drawn = document.querySelector('x-table');
      part(drawn, '<table title="Drawn"><td><x-cell></x-cell></table>');
      part(drawn.shadowRoot.querySelector('x-cell'), '<i hidden>no</i><b>yes</b>');
    </script>`);
  const { tables } = await page.run(listTables);
  assert.deepEqual(
    tables.map(({ kind, name, rows, columns, nested }) => [kind, name, rows, columns, nested]),
    [
      ['treegrid', 'Files', 1, 1, false],
      ['table', '', 1, 1, false],
      ['table', 'Inner', 1, 1, true],
      ['table', '', 7, 1, false],
      ['grid', '', 1, 2, false],
      ['table', 'Framed', 1, 1, false],
      ['table', 'Drawn', 1, 1, false],
    ],
  );
  const files = await page.run(readTable, { ref: 't1' });
  assert.deepEqual(files.rows, [{ index: 1, position: 7, level: 1, cells: ['src'] }]);
  assert.match(files.text, /\| # \| level \| Name \|\n.*\n\| 7 \| 1 \| src \|/);
  assert.match(files.note ?? '', /virtual scrolling.*Some rows are collapsed/);
  await assert.rejects(page.run(readTable), { code: 'bad-request', message: /has 7 tables/ });
  assert.deepEqual((await page.run(readTable, { ref: 't7' })).rows[0]?.cells, ['yes']);
});

test('finds a listed table that has moved on its page, but not on another page', async () => {
  const page = await pages.open(`<table title="A">${table('1')}</table><p>text</p>`);
  await page.run(listTables);
  await page.evaluate(`document.body.insertAdjacentHTML('afterbegin', '<table><tr><td>0</table>')`);
  assert.equal((await page.run(readTable, { ref: 't1' })).name, 'A');
  await page.evaluate('document.querySelector("table[title]").remove()');
  for (const ref of ['t1', 't0', 't2', 'e1']) {
    await assert.rejects(page.run(readTable, { ref }), { code: 'stale-ref' }, ref);
  }
  await page.show(`<table title="A">${table('1')}</table>`);
  await assert.rejects(page.run(readTable, { ref: 't1' }), { code: 'stale-ref' });

  await page.show('<p>no table</p>');
  assert.match((await page.run(listTables)).text, /^No tables on this page/);
  await assert.rejects(page.run(readTable), { code: 'bad-request', message: /^there is no table/ });
});

test('reads the table around an element, or else the one inside it', async () => {
  const page = await pages.open(`<h1>Text</h1><table>${table('1')}</table>
    <section aria-label="Second"><table title="B">${table('2')}</table></section>`);
  const { snapshot } = await page.run(AGENT_SNAPSHOT_ACTIONS.snapshot);
  const refOf = (what: string) =>
    new RegExp(`${what}.*\\[ref=(e\\d+)\\]`).exec(snapshot)?.[1] ?? snapshot;
  const [cell, second, heading] = ['Cell "1"', 'region "Second"', 'heading'].map(refOf);
  const text = await page.refTo('document.querySelector("td").firstChild');
  for (const ref of [cell, text])
    assert.deepEqual((await page.run(readTable, { ref })).rows[0]?.cells, ['1']);
  assert.equal((await page.run(readTable, { ref: second })).name, 'B');
  await assert.rejects(page.run(readTable, { ref: heading }), {
    code: 'bad-request',
    message: /is not a table and holds none/,
  });
  await page.evaluate('kept = document.querySelector("section"); kept.remove()');
  await assert.rejects(page.run(readTable, { ref: second }), { code: 'stale-ref' });
});

test('returns fewer rows if they are long, but at least one', async () => {
  const wide = Array.from({ length: 199 }, () => 'x'.repeat(400)).join('|');
  const page = await pages.open(`<table>${table(`${wide}\n${wide}`)}</table>`);
  const { rows, nextOffset, note } = await page.run(readTable);
  assert.deepEqual([rows.length, nextOffset], [1, 1]);
  assert.equal(note, 'This page stopped at 1 rows to stay under the size limit.');
  assert.equal(rows[0]?.cells[0], `${'x'.repeat(300)}…`);
});
