import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHarnessLibraryIndex } from './harness-index.ts';
import { libraryPathsOf } from './paths.ts';

test('returns only requested paths that the harness lists, and asks only for normalized ones', async () => {
  const requests: unknown[] = [];
  const responses = [
    new Response(JSON.stringify({ paths: ['/out/a', '/etc/passwd', 7] })),
    new Response('busy', { status: 503 }),
    new Response('{"paths":"all"}'),
  ];
  const lookUp = createHarnessLibraryIndex({
    async request(url, { method, body } = {}) {
      if (method !== 'POST') return new Response('', { headers: { 'set-cookie': 'harness=1' } });
      requests.push([url, JSON.parse(String(body))]);
      return responses.shift() ?? Response.error();
    },
    harnessUrl: () => 'http://127.0.0.1:1/',
    authToken: () => 'launch',
  });

  const paths = ['/out/a', '/out/b', '/out/c/../a', '/out/a/'];
  assert.deepEqual(await lookUp(paths), new Set(['/out/a']));
  assert.deepEqual(await lookUp(['/out/../etc/passwd']), new Set());
  const route = '/api/desktop-library.indexed';
  assert.deepEqual(requests, [[`http://127.0.0.1:1${route}`, { paths: ['/out/a', '/out/b'] }]]);
  await assert.rejects(lookUp(paths), { message: `Harness ${route} answered HTTP 503` });
  await assert.rejects(lookUp(paths), {
    message: `Harness ${route} answered an unexpected shape`,
  });
});

test('accepts only absolute paths from a page, and removes duplicates', () => {
  assert.deepEqual(libraryPathsOf(['/b', '/a', '/b']), ['/b', '/a']);
  const noPath = /^Error: An absolute file path is required\.$/;
  for (const path of ['', 'a', '/a\0', `/${'a'.repeat(32_767)}`, 7]) {
    assert.throws(() => libraryPathsOf([path]), noPath);
  }
  const count = /^Error: Between 1 and 1000 file paths are required\.$/;
  for (const paths of ['/a', [], Array(1001).fill('/a')]) {
    assert.throws(() => libraryPathsOf(paths), count);
  }
});
