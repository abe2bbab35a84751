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

test('the window loads the harness with its token, and on Windows with the layout of its frame', () => {
  const url = 'http://127.0.0.1:43130';
  assert.equal(desktopHarnessUrl(url, 'darwin', undefined), url);
  assert.equal(desktopHarnessUrl(url, 'darwin', 'a b'), `${url}/?token=a+b`);
  assert.equal(
    desktopHarnessUrl(url, 'win32', 't'),
    `${url}/?token=t&ravk-desktop-mode=advanced&ravk-desktop-platform=win32&ravk-desktop-titlebar-inset=36`,
  );
  assert.equal(desktopHarnessUrl('no address', 'win32', 't'), 'no address');
});

test('only a page of another origin is replaced', () => {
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

test('a harness that never answers is given up, one whose page stands already is not', async () => {
  const target = 'http://127.0.0.1:43130/';
  const load = (address: string) => {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // What waits for a picture gets it in the end.
    if (address === target) setTimeout(resolve, 30);
    const stop = () => reject(new NavigationError('ERR_ABORTED', target));
    return loadWithTimeout({ address, load: () => promise, stop }, target, 10);
  };
  await assert.rejects(load('file:///app/splash.html'), { code: 'ERR_TIMED_OUT' });
  await load(target);
});

test('the page cache is cleared once for each new origin, and again after a failure', async (t) => {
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

test('cookies of an earlier launch token go, others stay', async () => {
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
