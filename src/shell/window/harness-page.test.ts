import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { NavigationError } from '../../platform/index.ts';
import {
  clearStaleHarnessAuthCookies,
  clearStaleLoopbackHttpCache,
  desktopHarnessUrl,
  loadWithTimeout,
  shouldLoadHarnessUrl,
} from './harness-page.ts';

test("adds the launch token to the harness's address, and the layout on Windows", () => {
  const url = 'http://127.0.0.1:43130';
  assert.equal(desktopHarnessUrl(url, 'darwin', undefined), url);
  assert.equal(desktopHarnessUrl(url, 'darwin', 'a b'), `${url}/?token=a+b`);
  assert.equal(
    desktopHarnessUrl(url, 'win32', 't'),
    `${url}/?token=t&ravk-desktop-mode=advanced&ravk-desktop-platform=win32&ravk-desktop-titlebar-inset=36`,
  );
  assert.equal(desktopHarnessUrl('no address', 'win32', 't'), 'no address');
});

test('loads the harness only if the window shows another origin', () => {
  const target = 'http://127.0.0.1:43130';
  const cases: readonly (readonly [string, boolean])[] = [
    ['', true],
    ['about:blank', true],
    ['file:///app/splash.html', true],
    ['http://127.0.0.1:43131/', true],
    ['http://127.0.0.1:43130/session/4?x=1', false],
  ];
  for (const [current, load] of cases) assert.equal(shouldLoadHarnessUrl(current, target), load);
});

test('stops loading from a harness that never responds, unless its page is visible', async () => {
  const target = 'http://127.0.0.1:43130/';
  const load = (address: string) => {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // A page that waits for an image loads in the end.
    if (address === target) setTimeout(resolve, 30);
    const stop = () => reject(new NavigationError('ERR_ABORTED', target));
    return loadWithTimeout({ address, load: () => promise, stop }, target, 10);
  };
  await assert.rejects(load('file:///app/splash.html'), { code: 'ERR_TIMED_OUT' });
  await load(target);
});

test('clears the page cache once for each new origin, and again after a failure', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-cache-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const marker = join(folder, 'http-cache-origin');
  let fails = true;
  const pages = {
    async clearHttpCache() {
      if (fails) throw new Error('busy');
    },
  };
  const lines: string[] = [];
  const clear = (origin: string) =>
    clearStaleLoopbackHttpCache(pages, marker, origin, (line) => lines.push(line));
  assert.equal(await clear('http://127.0.0.1:1'), 'failed');
  fails = false;
  assert.equal(await clear('http://127.0.0.1:1'), 'cleared');
  assert.equal(await clear('http://127.0.0.1:1'), 'unchanged');
  assert.equal(readFileSync(marker, 'utf8'), 'http://127.0.0.1:1\n');
  assert.deepEqual(lines, ['[desktop] stale loopback HTTP cache cleanup failed: busy']);
});

test('removes cookies of earlier launch tokens only', async () => {
  const removed: string[] = [];
  const pages = {
    cookies: async () => [{ name: 'ravk-auth-a' }, { name: 'theme' }, { name: 'ravk-auth-b' }],
    removeCookie: async (_address: string, name: string) => void removed.push(name),
  };
  const clear = (url: string, token?: string) => clearStaleHarnessAuthCookies(pages, url, token);
  assert.equal(await clear('http://127.0.0.1:1/?token=t', 't'), 2);
  assert.deepEqual(removed, ['ravk-auth-a', 'ravk-auth-b']);
  assert.equal(await clear('http://127.0.0.1:1/'), 0);
  assert.equal(await clear('https://elsewhere.test/', 't'), 0);
});
