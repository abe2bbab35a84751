import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serveForTest } from '../../../peers/common/listen.ts';
import { type CatalogOutcome, fetchModelCatalog, toModelCatalog } from './model-catalog.ts';

test('converts what the harness understands of a model', () => {
  const cases: readonly (readonly [entry: object, profile: object])[] = [
    [
      {
        thinking_format: 'openai',
        input_modalities: ['image', 'text', 'image', 'smell'],
        reasoning_efforts: { high: 'deep', off: null, low: '', medium: 3, extreme: 'x' },
        typical_turn_credits: 0,
        default_max_tokens: 8,
        context_window: 64,
        display_name: 'One',
      },
      {
        name: 'One',
        contextWindow: 64,
        maxTokens: 8,
        typicalTurnCredits: 0,
        reasoningEfforts: { off: null, high: 'deep' },
        input: ['image', 'text'],
        compat: { thinkingFormat: 'openai' },
      },
    ],
    [{ reasoning_efforts: false }, { reasoningEfforts: false }],
    [
      {
        thinking_format: 'unheard of',
        input_modalities: ['image'],
        reasoning_efforts: { off: null },
        typical_turn_credits: -1,
        default_max_tokens: '8',
        context_window: 1.5,
        display_name: '',
        purposes: ['recognition', 'conversation'],
      },
      {},
    ],
  ];
  for (const [entry, profile] of cases) {
    const models = toModelCatalog({ data: [{ id: 'one', ...entry }] });
    assert.equal(JSON.stringify(models), JSON.stringify([{ id: 'one', ...profile }]));
  }
  const unusable = [null, 'one', { id: '' }, { id: 'eye', purposes: ['recognition', 7] }];
  assert.deepEqual(toModelCatalog({ data: unusable }), []);
  assert.deepEqual(toModelCatalog([{ id: 'one' }]), []);
});

test('returns no models after an error, and tells why', async (t) => {
  let content: readonly [status: number, body: string | undefined] = [200, ''];
  const { origin } = await serveForTest(t, (_, response) => {
    const [status, body] = content;
    response.writeHead(status, body?.startsWith('{') ? {} : { 'content-type': 'text/html' });
    if (body === undefined) response.flushHeaders();
    else response.end(body);
  });
  const log: string[] = [];
  const pull = (getAccessToken: () => Promise<string | null>) =>
    fetchModelCatalog({
      gatewayBaseUrl: origin,
      getAccessToken,
      refreshAccessToken: getAccessToken,
      // Only a response without a body must time out.
      catalogTimeoutMs: content[1] === undefined ? 200 : 20_000,
      log: (line) => log.push(line),
    });

  const cases: readonly (readonly [
    status: number,
    body: string | undefined,
    outcome: CatalogOutcome,
  ])[] = [
    [200, '{"data":[{"id":"one"}]}', { kind: 'ok', modelCount: 1 }],
    [200, '{"data":[]}', { kind: 'empty' }],
    [200, '<h1>Hotel</h1>', { kind: 'unreachable' }],
    [403, '{"error":{"code":"not_organization_member"}}', { kind: 'not-member' }],
    [403, '{"error":{"code":"suspended"}}', { kind: 'refused', status: 403 }],
    [403, '<h1>Blocked by your company</h1>', { kind: 'unreachable' }],
    [403, '', { kind: 'refused', status: 403 }],
    [302, '', { kind: 'unreachable' }],
    [503, '', { kind: 'unreachable' }],
    [200, undefined, { kind: 'unreachable' }],
  ];
  for (const [status, body, outcome] of cases) {
    content = [status, body];
    const catalog = await pull(async () => 'token');
    assert.deepEqual(catalog.outcome, outcome);
    assert.equal(catalog.models.length, outcome.kind === 'ok' ? 1 : 0);
  }
  assert.match(log.at(-1) ?? '', /\(timed out\)/);
  assert.deepEqual((await pull(async () => '')).outcome, { kind: 'signed-out' });
  assert.deepEqual((await pull(() => Promise.reject())).outcome, { kind: 'unreachable' });
});
