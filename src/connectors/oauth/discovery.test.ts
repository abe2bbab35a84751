import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultDiscovery } from './discovery.ts';

test('expects the metadata at the well-known URL of the resource', () => {
  const urls = ['https://x.example/team/mcp?a#b', 'https://x.example/'].map(
    (url) => defaultDiscovery(url).resourceMetadataUrl,
  );
  const wellKnown = 'https://x.example/.well-known/oauth-protected-resource';
  assert.deepEqual(urls, [`${wellKnown}/team/mcp`, wellKnown]);
});
