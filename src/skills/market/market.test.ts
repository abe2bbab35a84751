import assert from 'node:assert/strict';
import { test } from 'node:test';
import { skillMd } from '../../../tests/support/archives.ts';
import { folderWith } from '../../../tests/support/folder.ts';
import { createScriptedServer } from '../../cloud-space/test-server.ts';
import { skillContentHash } from '../archives/content-hash.ts';
import { readSkillArchive } from '../archives/read-skill-archive.ts';
import { createSkillMarketClient } from './client.ts';
import { installMarketSkill } from './install.ts';
import { PlivexManagedSkillStore } from './managed-store.ts';

const files = [{ path: 'SKILL.md', content: skillMd() }];
const contentHash = skillContentHash([{ path: 'SKILL.md', content: Buffer.from(skillMd()) }]);
const item = {
  skillId: 'weekly',
  name: 'Weekly',
  description: '',
  category: '通用',
  capabilities: [],
  contentHash,
  byteSize: 1,
  fileCount: 1,
  updatedAt: '2027-01-01',
};
const expiresAt = '2027-01-01T00:00:00Z';
const url = 'https://store.test/bundle';
const GRANT = 'POST /skill-market/weekly/download-grants';

function marketOf(
  responses: Readonly<Record<string, readonly [number, unknown?] | 'no connection'>>,
) {
  const server = createScriptedServer((call) => responses[call] ?? [404]);
  return { client: createSkillMarketClient(server.access), requests: server.requests };
}

test('sends the requests that the market expects', async () => {
  const page = { items: [item], categories: ['通用'], nextCursor: null };
  const { client, requests } = marketOf({
    'GET /skill-market': [200, page],
    [GRANT]: [200, { contentHash, expiresAt, url }],
  });
  assert.deepEqual(await client.list(), { kind: 'ok', value: page });
  await client.list({ limit: 5, q: 'two words', category: '' });
  assert.deepEqual(await client.requestDownload('weekly', contentHash), {
    kind: 'ok',
    // The download address stays in this process.
    value: { contentHash, expiresAt },
  });
  assert.deepEqual(await client.detail('..'), { kind: 'not-found' });
  assert.deepEqual(requests, [
    'GET /skill-market',
    'GET /skill-market?q=two+words&limit=5',
    `${GRANT} {"contentHash":"${contentHash}"}`,
  ]);
});

test('tells why a market request failed', async () => {
  for (const [response, kind] of [
    ['no connection', 'network-error'],
    [[401], 'unauthorized'],
    [[403], 'forbidden'],
    [[409], 'stale'],
    [[502], 'server-error'],
    [[418], 'invalid-response'],
    [[200, { items: [item, {}], categories: [], nextCursor: null }], 'invalid-response'],
  ] as const) {
    const { client, requests } = marketOf({ 'GET /skill-market': response });
    assert.deepEqual(await client.list(), { kind });
    assert.equal(requests.length, 1, 'no second request');
  }
});

test('sends the token only to secure addresses, and accepts only the requested version', async () => {
  const bundle = { contentHash, files };
  const cases: readonly (readonly [grant: unknown, response: unknown, kind: string])[] = [
    [{}, bundle, 'ok'],
    [{ url: 'http://127.0.0.1:1/bundle' }, bundle, 'invalid-response'],
    [{ url: 'https://localhost:1/bundle' }, bundle, 'invalid-response'],
    [{ url: 'http://store.test/bundle' }, bundle, 'invalid-response'],
    [{ url: 'file:///etc/passwd' }, bundle, 'invalid-response'],
    [{ contentHash: 'other' }, bundle, 'invalid-response'],
    [{}, { ...bundle, contentHash: 'other' }, 'invalid-response'],
    [{}, { contentHash, files: [...files, { content: '' }] }, 'invalid-response'],
  ];
  for (const [change, response, kind] of cases) {
    const grant = { contentHash, expiresAt, url, ...Object(change) };
    const { client, requests } = marketOf({
      [GRANT]: [200, grant],
      [`GET ${grant.url}`]: [200, response],
    });
    const result = await client.downloadBundle('weekly', contentHash);
    assert.equal(result.kind, kind, JSON.stringify(change));
    const isSent = kind === 'ok' || response !== bundle;
    assert.equal(requests.length, isSent ? 2 : 1);
    if (result.kind !== 'ok') continue;
    assert.equal(String(readSkillArchive(result.value)[0]?.content), skillMd());
  }
});

test('ends a stalled download', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const bundleAsked = Promise.withResolvers<void>();
  const { access } = createScriptedServer(async (call) => {
    if (call === GRANT) return [200, { contentHash, expiresAt, url }];
    bundleAsked.resolve();
    return new Promise<never>(() => {});
  });
  const result = createSkillMarketClient(access).downloadBundle('weekly', contentHash);
  await bundleAsked.promise;
  t.mock.timers.tick(60_000);
  assert.deepEqual(await result, { kind: 'network-error' });
});

test('installs only the version that the page has shown', async (t) => {
  const store = new PlivexManagedSkillStore(folderWith(t));
  const responses = {
    'GET /skill-market/weekly': [200, { item, files: [] }],
    [GRANT]: [200, { contentHash, expiresAt, url }],
    [`GET ${url}`]: [200, { contentHash, files }],
  } as const;
  const lines: string[] = [];
  const log = (line: string) => lines.push(line);
  const install = (change: Parameters<typeof marketOf>[0], hash: string) =>
    installMarketSkill(
      { client: marketOf({ ...responses, ...change }).client, store, log },
      'weekly',
      hash,
    );

  assert.deepEqual(await install({ [GRANT]: [500] }, 'older'), { kind: 'stale' });
  const altered = [{ path: 'SKILL.md', content: skillMd('altered') }];
  assert.deepEqual(
    await install({ [`GET ${url}`]: [200, { contentHash, files: altered }] }, contentHash),
    { kind: 'install-failed', reason: 'hash-mismatch' },
  );
  assert.match(
    lines.join(),
    /^\[skills\] market install failed: skillId=weekly reason=hash-mismatch /,
  );
  assert.deepEqual(await store.list(), []);
  assert.deepEqual(await install({}, contentHash), {
    kind: 'ok',
    value: { effective: 'next-model-step' },
  });
  assert.equal((await store.get('weekly'))?.displayName, 'Weekly');
});
