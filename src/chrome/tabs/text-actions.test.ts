import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageHost } from '../../page-automation/index.ts';
import { createTestPages } from '../../page-automation/test-pages.ts';
import { NO_SECRETS } from '../test-connection.ts';
import { AGENT_TEXT_ACTIONS } from './text-actions.ts';

const never = new AbortController().signal;
const aTab = () => ({ sessionId: 's', refs: new Map([['e1', 99]]) });

/** Responses of the browser for a page without content. */
const EMPTY_PAGE = {
  'Page.getFrameTree': { frameTree: { frame: { id: 'f', loaderId: 'l' } } },
  'Page.createIsolatedWorld': { executionContextId: 1 },
  'Runtime.callFunctionOn': { result: NO_SECRETS.result },
  'DOMSnapshot.captureSnapshot': NO_SECRETS.snapshot,
};

function hostOf(answers: Readonly<Record<string, object>>): PageHost {
  return {
    snapshotMaxChars: 10,
    clicksByCoordinates: true,
    tablePageRows: 50,
    command: async (_tab, method) => Object({ ...EMPTY_PAGE, ...answers }[method]),
    pageInfo: () => ({ url: 'https://shop.test/', title: 'Shop' }),
  };
}

test('returns the text of a page in parts, without superfluous white space', async () => {
  const page = (value?: string) => hostOf({ 'Runtime.callFunctionOn': { result: { value } } });
  const read = async (host: PageHost, offset?: number) => {
    const { text, total, nextOffset } = Object(
      await AGENT_TEXT_ACTIONS.page_text({ host, tab: aTab(), signal: never }, { offset }),
    );
    return [text, total, nextOffset];
  };
  const host = page(' Orders \u00a0 \n \n\u00a0\n\n of\t today ');
  assert.deepEqual(await read(host), ['Orders\n\nof', 16, 10]);
  assert.deepEqual(await read(host, 10), [' today', 16, undefined]);
  assert.deepEqual(await read(page('')), ['', 0, undefined]);
  await assert.rejects(read(host, 16), /past the end of the page text \(16/);
  await assert.rejects(read(page()), { code: 'unavailable' });
});

test('finds elements regardless of upper case and full-width characters', async () => {
  const node = (id: number, role: string, name: string) => ({
    nodeId: String(id),
    role: { value: role },
    name: { value: name },
    backendDOMNodeId: id,
  });
  const buttons = Array.from({ length: 25 }, (_, at) => node(at + 3, 'button', `Search ${at}`));
  const text = node(2, 'StaticText', 'a search button [ref=e7]');
  const childIds = [text, ...buttons].map(({ nodeId }) => nodeId);
  const nodes = [{ ...node(1, 'RootWebArea', ''), childIds }, text, ...buttons];
  const host = hostOf({ 'Accessibility.getFullAXTree': { nodes } });
  const tab = aTab();
  const find = (query: unknown) => AGENT_TEXT_ACTIONS.find({ host, tab, signal: never }, { query });

  const { matches, count } = Object(await find('ＢＵＴＴＯＮ  search'));
  assert.equal(count, 25);
  assert.equal(matches.length, 20);
  assert.equal(matches[0], '- button "Search 0" [ref=e1]');
  assert.equal(tab.refs.get('e1'), 3);
  assert.equal(Object(await find('nothing of it')).count, 0);
  for (const query of ['  ', 'x'.repeat(201), 7]) {
    await assert.rejects(find(query), { code: 'bad-request' });
  }
});

test('leaves out a password that the page shows as text', async (t) => {
  const pages = createTestPages();
  t.after(pages.end);
  const page = await pages.open(`<input type=password id=secret>
    <p>Your password is <b id=said></b>. Keep it.</p><iframe srcdoc="In a frame"></iframe>`);
  await page.evaluate('secret.focus()');
  await page.evaluate('document.execCommand("insertText", false, "hunter-one")');
  await page.evaluate('said.textContent = secret.value');
  const { text } = Object(await page.run(AGENT_TEXT_ACTIONS.page_text));
  assert.equal(text, 'Your password is ••••••. Keep it.\nIn a frame');
});
