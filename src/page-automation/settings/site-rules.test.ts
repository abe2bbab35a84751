import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { decideSiteAccess } from './site-access.ts';
import { normalizeSitePattern } from './site-pattern.ts';
import type { SiteRule, SiteTier } from './site-rule.ts';
import { createSiteRuleStore } from './site-rule-store.ts';
import { answerSiteRulesRequest } from './site-rules-request.ts';
import { createTestSettings } from './test-settings.ts';

test('normalizes the patterns of sites', () => {
  const cases: readonly (readonly [given: unknown, pattern: string | undefined])[] = [
    [' *.Shop.TEST. ', '*.shop.test'],
    ['bücher.test', 'xn--bcher-kva.test'],
    ['127.1', '127.0.0.1'],
    ['[0:0::1]', '[::1]'],
    [`${'ü'.repeat(250)}.test`, undefined],
    ...[
      ...['::1', 'a.test:80', 'me@a.test', 'a.test/b', 'a b.test', 'a%2eb', 'a..test', 'a.test..'],
      ...['*.', '*', 'a.*.test', '*.127.0.0.1', '*.[::1]', '', '.', 7, undefined],
    ].map((given) => [given, undefined] as const),
  ];
  for (const [given, pattern] of cases) {
    assert.equal(normalizeSitePattern(given), pattern, String(given));
  }
});

test('applies the narrowest rule that matches a site', () => {
  const rules = Object.entries({
    '*.shop.test': 'block',
    'shop.test': 'read',
    '*.a.shop.test': 'operate',
    'b.a.shop.test': 'read',
  } satisfies Record<string, SiteTier>).map(
    ([pattern, tier]): SiteRule => ({
      pattern,
      tier,
      source: { kind: 'manual', at: 1 },
      updatedAt: 1,
    }),
  );
  const cases = {
    'Shop.test.': 'allow site-read-only',
    'x.shop.test': 'site-blocked site-blocked',
    'a.shop.test': 'site-blocked site-blocked',
    'x.a.shop.test': 'allow allow',
    'b.a.shop.test': 'allow site-read-only',
    'myshop.test': 'allow ask',
    '': 'allow ask',
  };
  for (const [host, expected] of Object.entries(cases)) {
    const decisions = (['read', 'write'] as const)
      .map((access) => decideSiteAccess(rules, host, access))
      .map((decision) => (decision.kind === 'deny' ? decision.code : decision.kind));
    assert.equal(decisions.join(' '), expected, host);
  }
});

test('lets the user decide where the agent may act, also against a trust request', async (t) => {
  const { options, directory } = createTestSettings(t);
  const store = createSiteRuleStore(options);
  let changes = 0;
  store.onChange(() => void changes++);
  const tiers = async () => (await store.list()).map(({ pattern, tier }) => `${pattern} ${tier}`);

  // Of two simultaneous changes, the second is based on the first.
  const results = await Promise.all([
    store.put('*.Shop.test', 'read'),
    store.put('b.test', 'read'),
  ]);
  assert.equal(results[1].ok && results[1].rules.length, 2);
  await store.put('*.shop.test', 'block');
  await store.put('*.shop.test', 'block');
  assert.deepEqual(await store.put('a/b', 'read'), { ok: false, code: 'invalid-pattern' });
  assert.deepEqual(await store.put('a.test', 'write'), { ok: false, code: 'invalid-tier' });
  assert.deepEqual([await tiers(), changes], [['*.shop.test block', 'b.test read'], 3]);

  assert.equal((await store.trust('x.shop.test', 's1')).tier, 'block');
  assert.equal(changes, 3);
  assert.deepEqual((await store.trust('New.test', 's1')).source, {
    kind: 'session-trust',
    at: 1000,
    sessionId: 's1',
  });
  await assert.rejects(store.trust('*.test', 's1'), /not a trustable host/);

  const sites = [
    { host: 'old.test', trustedAt: 9 },
    { host: 'OLD.test', trustedAt: 5 },
    { host: 'y.shop.test', trustedAt: 5 },
    { host: 'a b', trustedAt: 5 },
  ];
  assert.deepEqual(await store.importLegacyTrust(sites), { imported: 1, alreadyDone: false });
  assert.deepEqual(await store.importLegacyTrust(sites), { imported: 0, alreadyDone: true });
  await store.remove('b.test');

  // In a file edited by hand, invalid and duplicate rules are skipped and the others apply.
  const file = join(directory, readdirSync(directory)[0] ?? '');
  const stored = JSON.parse(readFileSync(file, 'utf8'));
  const [first] = stored.rules;
  stored.rules.push({ ...first, tier: 'operate' }, { ...first, pattern: 'Upper.test' }, null);
  writeFileSync(file, JSON.stringify(stored));
  const again = createSiteRuleStore(options);
  assert.deepEqual(await again.list(), await store.list());
  assert.deepEqual(await tiers(), ['*.shop.test block', 'new.test operate', 'old.test operate']);
  assert.equal((await again.importLegacyTrust(sites)).alreadyDone, true);
});

test('trusts only exact host names, no patterns', async (t) => {
  const store = createSiteRuleStore(createTestSettings(t).options);
  const trust = (host: string) =>
    answerSiteRulesRequest(store, { op: 'trust', host, sessionId: 's' });
  assert.partialDeepStrictEqual(await trust('Shop.test.'), { rule: { pattern: 'shop.test' } });
  for (const host of ['*.shop.test', 'bücher.test', '127.1', 'a b']) {
    await assert.rejects(trust(host), { code: 'bad-request' }, host);
  }
});

test('limits the number of rules', async (t) => {
  const { options, lines } = createTestSettings(t);
  const store = createSiteRuleStore(options);
  const many = Array.from({ length: 2000 }, (_, index) => ({ host: `h${index}`, trustedAt: 1 }));
  await store.importLegacyTrust(many);
  assert.deepEqual(await store.put('one.more', 'block'), { ok: false, code: 'unavailable' });
  assert.deepEqual(lines, ['website rules change failed; Error']);
  assert.equal((await store.put('h7', 'block')).ok, true);
});
