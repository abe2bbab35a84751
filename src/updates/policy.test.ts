import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveUpdateEndpoints } from '../common/environment.ts';
import type { NetworkFetch, SystemName } from '../platform/index.ts';
import { fetchUpdateDecision } from './policy.ts';

const endpoints = resolveUpdateEndpoints('https://download.test');

function decide(answer: Response | NetworkFetch, currentVersion = '1.3.0', system?: SystemName) {
  const request = typeof answer === 'function' ? answer : async () => answer;
  return fetchUpdateDecision({ endpoints, system: system ?? 'darwin', currentVersion, request });
}

const offers = (version: string, paused: unknown = false) =>
  Response.json({ mac: { version, paused }, win: { version: '9.0.0', paused: false } });

test('offers only a newer version of the same kind, with its own feed', async () => {
  const cases: readonly (readonly [running: string, policy: string, outcome: string])[] = [
    ['1.3.0', '1.4.0', 'https://download.test/v1.4.0/'],
    ['1.3.0', '1.4.0+build.7', 'https://download.test/v1.4.0+build.7/'],
    ['1.4.0-beta.2', '1.4.0', 'https://download.test/v1.4.0/'],
    ['1.3.0-beta.1', '1.4.0-rc.1', 'https://download.test/v1.4.0-rc.1/'],
    ['1.3.0', '1.4.0-rc.1', 'prerelease'],
    ['1.4.0', '1.4.0-rc.1', 'not-newer'],
    ['1.3.0', '1.3.0+b2', 'not-newer'],
    ['1.4.0', '1.3.9', 'not-newer'],
  ];
  for (const [running, policy, outcome] of cases) {
    const decision = await decide(offers(policy), running);
    const got = decision.updateAvailable ? decision.feedUrl : decision.reason;
    assert.equal(got, outcome, `running ${running}, policy ${policy}`);
  }
  assert.deepEqual(await decide(offers('1.4.0', true)), {
    updateAvailable: false,
    reason: 'paused',
  });
  assert.deepEqual(await decide(Response.json({ win: { version: '1.4.0', paused: false } })), {
    updateAvailable: false,
    reason: 'no-entry',
  });
});

test('rejects a policy that is malformed or comes from another site', async () => {
  const cases: readonly (readonly [answer: Response, message: RegExp])[] = [
    [Response.json([]), /not an object$/],
    [Response.json({ mac: null }), /"mac" is not an object/],
    [Response.json({ mac: { version: 'v1' } }), /"mac\.paused" is not a boolean/],
    [offers('v1.4.0', true), /"mac\.version" is not semver/],
    [offers(`1.4.0-${'a'.repeat(80)}`), /"mac\.version" is not semver/],
    [new Response('<html>'), /not JSON/],
    [new Response(' '.repeat(2 ** 17)), /too long/],
    [new Response('', { status: 404 }), /unavailable \(HTTP 404\)/],
  ];
  for (const [answer, message] of cases) await assert.rejects(decide(answer), message);

  await assert.rejects(
    decide(async (_url, options) => {
      assert.equal(options?.redirect, 'error');
      throw new Error('redirected');
    }),
    /redirected/,
  );
  await assert.rejects(
    decide(() => assert.fail('asked'), '1.3.0', 'linux'),
    /No update policy entry for platform linux/,
  );
});
