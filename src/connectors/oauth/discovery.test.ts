import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultDiscovery } from './discovery.ts';

test('the way to an authorization server begins at the well-known place of its resource', () => {
  const places = ['https://x.example/team/mcp?a#b', 'https://x.example/'].map(
    (url) => defaultDiscovery(url).resourceMetadataUrl,
  );
  const wellKnown = 'https://x.example/.well-known/oauth-protected-resource';
  assert.deepEqual(places, [`${wellKnown}/team/mcp`, wellKnown]);
});
