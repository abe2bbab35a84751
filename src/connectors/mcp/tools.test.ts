import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ListToolsResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { bridgeTools } from './tools.ts';

test('no tool keeps a strict harness from reading the list that it is in', () => {
  let endless: object = {};
  for (let level = 0; level < 20_000; level += 1) endless = { not: endless };
  const good = { type: 'object', properties: { word: { type: 'string' } }, required: ['word'] };
  const cases: readonly (readonly [schema: unknown, published: object])[] = [
    [good, good],
    [{ properties: good.properties }, { type: 'object', properties: good.properties }],
    [
      { type: 'object', properties: { word: true }, required: 'word' },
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
