import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { createTestPages } from '../test-pages.ts';
import { callOn, callOnWindow, elementBox, objectIdOf, refOf } from './elements.ts';
import type { PageAction, PageHost } from './page-host.ts';

const pages = createTestPages();
after(pages.end);

const box: PageAction = (context, args) => elementBox(context, refOf(context.tab, args));

/** Calls the function with this source on the element. */
const call: PageAction = async (context, args) => {
  const element = refOf(context.tab, args);
  const objectId = await objectIdOf(context, element);
  const result = await callOn(context, element.ref, objectId, String(args.source), [2]);
  return { result };
};

test('measures elements and calls functions on them until they are removed', async () => {
  const page = await pages.open(`
    <style>body { margin: 0 } p { height: 3000px; margin: 0 }</style><p></p>
    <button style="position: absolute; left: 40px; width: 100px; height: 30px; padding: 0; border: 0">
      OK</button><i hidden>hidden</i><b style="display: contents">no box</b>`);
  for (const name of ['button', 'i', 'b']) await page.refTo(`document.querySelector('${name}')`);
  const { x, width, height } = Object(await page.run(box, { ref: 'e1' }));
  assert.deepEqual([x, width, height], [40, 100, 30]);
  for (const ref of ['e2', 'e3']) {
    await assert.rejects(page.run(box, { ref }), { code: 'not-interactable' });
  }

  const source = 'function (factor) { return this.textContent.trim().length * factor; }';
  assert.deepEqual(await page.run(call, { ref: 'e1', source }), { result: 4 });
  const broken = 'function () { return this.missing.part; }';
  await assert.rejects(page.run(call, { ref: 'e1', source: broken }), {
    code: 'not-interactable',
    message: /refused the action on element e1/,
  });

  const { result } = await callOnWindow(
    { host: page.host, tab: page.tab, signal: new AbortController().signal },
    'function (value) { return this === window && value; }',
    ['x'],
  );
  assert.equal(Object(result).value, 'x');

  await page.evaluate('kept = document.querySelector("button"); kept.remove()');
  await assert.rejects(page.run(call, { ref: 'e1', source }), { code: 'stale-ref' });
  await assert.rejects(page.run(box, { ref: 'e1' }), { name: 'AgentBrowserError' });
  await page.show('');
  await assert.rejects(page.run(call, { ref: 'e2', source }), { code: 'stale-ref' });
});

test('retries a call on the next page if the page navigates', async () => {
  const page = await pages.open('old');
  const calls: string[] = [];
  const host: PageHost = {
    ...page.host,
    async command(tab, method, parameters, signal) {
      if (method === 'Runtime.callFunctionOn' && calls.push(method) === 1) await page.show('new');
      return page.host.command(tab, method, parameters, signal);
    },
  };
  const read = '() => document.body.textContent';
  const { signal } = new AbortController();
  const { result } = await callOnWindow({ host, tab: page.tab, signal }, read, []);
  assert.equal(Object(result).value, 'new');
});

test('accepts only refs of the latest snapshot', async () => {
  const tab = { sessionId: 'a', refs: new Map([['e1', 7]]) };
  assert.deepEqual(refOf(tab, { ref: 'e1' }), { ref: 'e1', node: 7 });
  for (const ref of [undefined, '', 1]) {
    assert.throws(() => refOf(tab, { ref }), { code: 'bad-request' });
  }
  assert.throws(() => refOf(tab, { ref: 'e2' }), { code: 'stale-ref', message: /^ref e2 is not/ });
});

test('rejects a cancelled request with the original error', async () => {
  const page = await pages.open('<button>OK</button>');
  await page.refTo('document.querySelector("button")');
  const cancelling = new AbortController();
  const host = {
    ...page.host,
    async command() {
      cancelling.abort();
      throw new Error('No node with given id found');
    },
  };
  await assert.rejects(
    Promise.resolve(box({ host, tab: page.tab, signal: cancelling.signal }, { ref: 'e1' })),
    {
      message: 'No node with given id found',
    },
  );
});
