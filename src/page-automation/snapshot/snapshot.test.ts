import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { inspectWriteTarget, keywordNamesOf } from '../actions/write-target.ts';
import { createTestPages, type TestPage } from '../test-pages.ts';
import { paginateSnapshot } from './pagination.ts';
import { AGENT_SNAPSHOT_ACTIONS, type SnapshotResult } from './snapshot.ts';

const { snapshot } = AGENT_SNAPSHOT_ACTIONS;
const pages = createTestPages();
after(pages.end);

test('reads a page as an outline of its texts and controls', async () => {
  const page = await pages.open(`
    <div><div><h2>Tea  &amp;
      "more"</h2></div></div>
    <p>Hello</p>
    <ul><li><a href="/a">First</a></li></ul>
    <label><input type="checkbox" checked> Gift</label>
    <div role="checkbox" aria-checked="mixed" aria-label="Some" tabindex="0"></div>
    <button disabled>OK</button><i hidden>nothing</i>
    <input aria-label="City" value="Bern" required><input aria-label="Same" value="Same">
    <label for="mail" hidden></label><input id="mail" placeholder="Email">`);
  const { url, title: _, ...result } = await page.run(snapshot);
  assert.match(url, /^http:/);
  assert.deepEqual(result, {
    snapshot: [
      '- heading "Tea & \\"more\\"" [level=2] [ref=e1]',
      '- paragraph [ref=e2]',
      '  - text: "Hello"',
      '- list [ref=e3]',
      '  - listitem [level=1] [ref=e4]',
      '    - ListMarker "•" [ref=e5]',
      '    - link "First" [ref=e6]',
      '- checkbox "Gift" [checked] [ref=e7]',
      '- checkbox "Some" [checked=mixed] [ref=e8]',
      '- button "OK" [disabled] [ref=e9]',
      '- textbox "City" [required] [ref=e10]: "Bern"',
      '  - text: "Bern"',
      '- textbox "Same" [ref=e11]',
      '- textbox "Email" [ref=e12]',
    ].join('\n'),
    part: 1,
    parts: 1,
  });
  assert.equal(page.tab.refs.size, 12);
  await page.show('');
  assert.equal((await page.run(snapshot)).snapshot, '- text: "(the page has no readable content)"');
});

test('lists what reacts to clicks, though it is neither a link nor a button', async () => {
  const page = await pages.open(`<style>.hand, i::before { cursor: pointer }
      i::before { content: ""; float: left; padding: 9px }</style>
    <table><tr class=hand><td>Tea<td><a>Edit</a> <span onclick="">Delete</span></table>
    <div class=hand>Orders <input type=hidden><i class=hand onclick=""></i></div>
    <div class=hand><b>Accept</b> <b>Refuse</b> <del>9</del></div>
    <i onclick="" title=Star>\ue640</i> <div class=hand aria-label=Close>x</div>
    <button class=hand><b>Buy</b> <i style="display: contents">now</i></button> <button title=Print>\ue641</button>
    <label>Name <input></label>
    <div onclick=""><div>Some</div> <div>news</div></div>
    <span class=hand style="pointer-events: none">Next</span>`);
  const { snapshot: text } = await page.run(snapshot);
  assert.equal(
    text,
    [
      '- LayoutTable [ref=e1]',
      '  - LayoutTableRow [ref=e2]',
      '    - LayoutTableCell "Tea" [ref=e3]',
      '    - LayoutTableCell "Edit Delete" [ref=e4]',
      '      - clickable "Edit" [ref=e5]',
      '      - clickable "Delete" [ref=e6]',
      '- clickable "Orders" [ref=e7]',
      '- clickable [ref=e8]',
      '- clickable "Accept" [ref=e9]',
      '- clickable "Refuse" [ref=e10]',
      '- deletion [ref=e11]',
      '  - text: "9"',
      '- clickable "Star" [ref=e12]',
      '  - text: "\ue640"',
      '- clickable "Close" [ref=e13]',
      '  - text: "x"',
      '- button "Buy now" [ref=e14]',
      '  - text: "Buy"',
      '  - text: "now"',
      '- button "Print" [ref=e15]',
      '  - text: "\ue641"',
      '- LabelText [ref=e16]',
      '  - text: "Name"',
      '  - textbox "Name" [ref=e17]',
      '- text: "Some"',
      '- text: "news"',
      '- text: "Next"',
    ].join('\n'),
  );
});

test('describes all texts of an element to the user if a click on one is a click on all', async () => {
  const page = await pages.open(`<style>div { cursor: pointer }</style>
    <div><b>Pay</b> <i>9 €</i></div><div><i>Contract</i> <b onclick="">Delete</b></div>`);
  const { snapshot: text } = await page.run(snapshot);
  const namesOf = async (label: string) => {
    const values = { ref: new RegExp(`"${label}" \\[ref=(.*)\\]`).exec(text)?.[1] };
    const target = await page.run((context) => inspectWriteTarget(context, 'click', values));
    return keywordNamesOf('click', values, target);
  };
  assert.deepEqual(await namesOf('9 €'), ['9 €', 'Pay 9 €']);
  assert.deepEqual(await namesOf('Contract'), ['Contract']);
});

test('lists editors, also empty ones', async () => {
  const page = await pages.open(`<div contenteditable></div><button>Send</button>
    <div contenteditable><div>Dear <b>Ann</b></div></div>`);
  assert.equal(
    (await page.run(snapshot)).snapshot,
    [
      '- textbox [ref=e1]',
      '- button "Send" [ref=e2]',
      '- textbox [ref=e3]: "Dear Ann"',
      '  - text: "Dear"',
      '  - text: "Ann"',
    ].join('\n'),
  );
});

test('reads frames, except invisible ones and those of other sites', async () => {
  const page = await pages.open(`<iframe title=Menu srcdoc="<button>New</button>
      <iframe srcdoc='<div contenteditable>Dear Ann'></iframe>"></iframe>
    <iframe title=Data height=0 srcdoc="{}"></iframe>
    <iframe title=Advertisement sandbox srcdoc="Buy"></iframe>`);
  const { snapshot: text } = await page.run(snapshot);
  assert.equal(
    text,
    [
      '- Iframe "Menu" [ref=e1]',
      '  - button "New" [ref=e2]',
      '  - Iframe [ref=e3]',
      '    - textbox [ref=e4]: "Dear Ann"',
      '      - text: "Dear Ann"',
      '- Iframe "Data" [ref=e5] (content not listed: call browser_look to see it)',
      '- Iframe "Advertisement" [ref=e6] (content not listed: call browser_look to see it)',
    ].join('\n'),
  );
  const { tab } = page;
  const host = { ...page.host, clicksByCoordinates: true };
  const read = await snapshot({ host, tab, signal: new AbortController().signal }, {});
  assert.match(read.snapshot, /take a screenshot and click by coordinates\)$/);
});

test('leaves out a frame that shows another page before its secrets are known', async () => {
  const page = await pages.open('<iframe srcdoc="<input name=otp value=271828>"></iframe>');
  const { command } = page.host;
  const host: typeof page.host = {
    ...page.host,
    async command(tab, method, parameters, signal) {
      if (method === 'DOMSnapshot.captureSnapshot') {
        await page.evaluate(`new Promise((loaded) => {
          const frame = document.querySelector('iframe');
          Object.assign(frame, { onload: loaded, srcdoc: 'Welcome' });
        }).then(() => {})`);
      }
      return command(tab, method, parameters, signal);
    },
  };
  const read = await snapshot({ host, tab: page.tab, signal: new AbortController().signal }, {});
  assert.match(read.snapshot, /^- Iframe .*content not listed.*$/);
});

test('reads a single element, with the refs of the whole page', async () => {
  const page = await pages.open('<button>A</button><ul><li>One</li><li>Two</li></ul>');
  await page.run(snapshot);
  const list = await page.run(snapshot, { ref: 'e2' });
  assert.equal(list.ref, 'e2');
  assert.match(list.snapshot, /^- list \[ref=e2\]\n {2}- listitem.*\[ref=e3\]/);
  assert.doesNotMatch(list.snapshot, /button/);

  await page.evaluate('document.querySelector("button").remove()');
  const moved = await page.run(snapshot, { ref: 'e2' });
  assert.equal(moved.ref, 'e1', 'the ref of the list has changed');
  await page.evaluate('document.querySelector("ul").remove()');
  await assert.rejects(page.run(snapshot, { ref: 'e1' }), { code: 'stale-ref' });
  assert.equal(page.tab.refs.size, 0);
});

/** Reads all parts, each with the cursor of the previous one. */
async function readAll(page: TestPage): Promise<readonly SnapshotResult[]> {
  const parts = [await page.run(snapshot)];
  for (let cursor = parts[0]?.cursor; cursor; cursor = parts.at(-1)?.cursor) {
    parts.push(await page.run(snapshot, { cursor }));
  }
  return parts;
}

test('splits a long page into parts, which are valid until the page changes', async () => {
  const name = (number: number) => `Button ${number} `.padEnd(80, '-');
  const buttons = Array.from({ length: 1500 }, (_, index) => `<button>${name(index)}</button>`);
  const page = await pages.open(buttons.join(''));
  const parts = await readAll(page);
  assert.deepEqual(
    parts.map(({ part, parts }) => [part, parts]),
    [
      [1, 3],
      [2, 3],
      [3, 3],
    ],
  );
  const lines = parts.flatMap((part) => part.snapshot.split('\n'));
  assert.deepEqual(
    lines,
    buttons.map((_, index) => `- button "${name(index)}" [ref=e${index + 1}]`),
  );

  const cursor = parts[0]?.cursor;
  const { refs } = page.tab;
  await page.evaluate('document.querySelector("button").textContent = "Other"');
  await assert.rejects(page.run(snapshot, { cursor }), { code: 'stale-cursor' });
  assert.equal(page.tab.refs, refs, 'the refs of the latest snapshot are still valid');
  assert.equal((await page.run(snapshot, { cursor: ' None ' })).part, 1);
  for (const values of [
    { cursor: 'snap1.abc.2' },
    { cursor: 2 },
    { ref: '' },
    { ref: 'e1', cursor },
  ]) {
    await assert.rejects(page.run(snapshot, values), { code: 'bad-request' });
  }
});

test('splits parts between lines, or else between characters', () => {
  assert.deepEqual(paginateSnapshot('ab\ncd\nef', 5), ['ab\ncd', 'ef']);
  assert.deepEqual(paginateSnapshot('abcdef\ngh', 4), ['abcd', 'ef', 'gh']);
  assert.deepEqual(paginateSnapshot('ab😀c', 3), ['ab', '😀c']);
  assert.deepEqual(paginateSnapshot('', 3), ['']);
});
