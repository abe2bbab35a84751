import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ListToolsResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { bridgeTools, toToolCallResult } from './tools.ts';

test('publishes only schemas that a strict harness accepts', () => {
  let endless: object = {};
  for (let level = 0; level < 20_000; level += 1) endless = { not: endless };
  const good = { type: 'object', properties: { word: { type: 'string' } }, required: ['word'] };
  const cases: readonly (readonly [schema: unknown, published: object])[] = [
    [good, good],
    [{ properties: good.properties }, { type: 'object', properties: good.properties }],
    [
      { type: 'object', properties: { word: true, secret: false }, required: 'word' },
      { type: 'object', properties: { word: {} } },
    ],
    [
      { type: ['object'], properties: [], required: [1, 'word'] },
      { type: 'object', required: ['word'] },
    ],
    [endless, { type: 'object' }],
    ['none', { type: 'object' }],
  ];
  const tools = cases.map(([inputSchema], position) => ({ name: `${position}`, inputSchema }));
  const published = bridgeTools('c', { tools: [...tools, { name: '' }, null] });
  assert.deepEqual(
    published,
    cases.map(([, inputSchema], position) => ({ name: `c_${position}`, inputSchema })),
  );
  ListToolsResultSchema.parse(JSON.parse(JSON.stringify({ tools: published })));
});

test('passes on the result of a tool in a form that the agent can read', () => {
  const text = (words: string) => [{ type: 'text', text: words }];
  const data = { degrees: 21 };
  const cases: readonly (readonly [result: unknown, content: unknown, isError?: boolean])[] = [
    [{ content: text('warm'), structuredContent: data }, text('warm')],
    [{ content: [], structuredContent: data }, text('{"degrees":21}')],
    [{ structuredContent: data, isError: true }, text('{"degrees":21}'), true],
    [{ content: [] }, []],
    [undefined, text('Upstream returned a malformed tool result.'), true],
  ];
  for (const [result, content, isError = false] of cases) {
    assert.deepEqual(toToolCallResult(result), { content, isError });
  }
});
