import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHROME_CALLER_META_KEY } from '../caller.ts';
import { ChromeToolError } from '../tool-error.ts';
import { createChromeToolHandler } from './tool-handler.ts';
import { renderChromeTool } from './tool-results.ts';
import { CHROME_TOOLS, type ChromeToolName } from './tool-set.ts';

const PAGE = { tabId: 3, url: 'https://shop.test/', title: 'Shop' };

test('describes results, and tells the agent what to do next', () => {
  const cases: readonly (readonly [ChromeToolName, object, readonly string[]])[] = [
    [
      'tabs_context',
      {
        tabs: [
          { ...PAGE, current: true },
          { tabId: 4, url: '', title: 'Blocked', blocked: true },
          { tabId: 5, url: '', title: '' },
          { tabId: 6, url: '', title: 'x'.repeat(1e6) },
        ],
        max: 4,
      },
      [
        "Tabs in this session's Chrome tab group (4 of at most 4):",
        '- tabId 3 (current): Shop — https://shop.test/',
        '- tabId 4: Blocked; you may not use it',
        '- tabId 5: (no title) — about:blank',
        `- tabId 6: ${'x'.repeat(500)}… — about:blank`,
      ],
    ],
    [
      'read_page',
      { ...PAGE, snapshot: '- list', part: 2, parts: 3, ref: 'e4', cursor: 'c' },
      [
        'Tab 3: Shop — https://shop.test/',
        'Part 2 of 3 of element e4.',
        '- list',
        'More of the page: call read_page with cursor "c".',
      ],
    ],
    [
      'find',
      { ...PAGE, query: 'a "b"', matches: ['- x', '- y'], count: 9 },
      [
        'Tab 3: Shop — https://shop.test/',
        '9 element(s) match "a \\"b\\""; the first 2:',
        '- x',
        '- y',
        'Refs are those of a fresh read_page.',
      ],
    ],
    [
      'computer',
      { ...PAGE, image: {}, width: 500, height: 400, viewport: { width: 1000, height: 800 } },
      [
        'Screenshot of the visible page, 500×400 pixels; the page is 1000×800: scale coordinates by 1000/500. The Orvane AI float bar is not in it.',
        'Tab 3: Shop — https://shop.test/',
        'If you cannot see the image, use read_page or look instead.',
      ],
    ],
  ];
  for (const [tool, result, lines] of cases) {
    assert.deepEqual(renderChromeTool(tool, result).split('\n'), lines);
  }
  // No tool may throw if its result lacks a member.
  for (const { name } of CHROME_TOOLS) assert.equal(typeof renderChromeTool(name, {}), 'string');
});

test('accepts calls only while Chrome is chosen, and only for sessions that somebody watches', async () => {
  let chosen = true;
  let outcome: () => object = () => assert.fail('It ran.');
  const log: string[] = [];
  const handle = createChromeToolHandler({
    executor: { run: async () => outcome() },
    isChosen: async () => chosen,
    log: (line, errorClass) => log.push(`${line}; ${errorClass}`),
  });
  const leaving = new AbortController();
  const call = async (caller: object = {}) => {
    const meta = { [CHROME_CALLER_META_KEY]: { sessionId: 's', ...caller } };
    const { content, isError } = await handle('computer', {}, { meta, signal: leaving.signal });
    return { isError, content: content.map((item) => Object(item).text ?? Object(item).mimeType) };
  };
  const refusal = async (caller?: object) => {
    const { content, isError } = await call(caller);
    return isError && content.join().replace(/^Error \((.*?)\).*$/s, '$1');
  };

  assert.equal(await refusal({ sessionId: '' }), 'unavailable');
  assert.equal(await refusal({ automation: true }), 'builtin-browser-only');
  chosen = false;
  assert.equal(await refusal(), 'chrome-not-selected');
  chosen = true;

  outcome = () => ({ ...PAGE, image: { data: 'AA==', mediaType: 'image/jpeg' } });
  const { content, isError } = await call();
  assert.equal(isError, false);
  assert.match(content[0], /^Screenshot/);
  assert.equal(content[1], 'image/jpeg');

  outcome = () => {
    throw new ChromeToolError('stale-ref', 'Call browser_snapshot, or browser_navigate.');
  };
  assert.deepEqual(await call(), {
    isError: true,
    content: ['Error (stale-ref): Call read_page, or navigate.'],
  });
  outcome = () => {
    throw new TypeError('of our own');
  };
  assert.equal(await refusal(), 'unavailable');
  assert.deepEqual(log, ['computer failed unexpectedly; TypeError']);
  leaving.abort();
  assert.equal(await refusal(), 'cancelled');
});
