import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  clearPendingUpdateFiles,
  selectMacUpdateCache,
  selectWindowsUpdateCache,
} from './caches.ts';

function makeFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-caches-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('keeps the downloaded version during the next download, and on macOS deletes all others', async (t) => {
  const root = makeFolder(t);
  mkdirSync(join(root, 'pending'));
  for (const version of ['1.3.9', '1.4.0']) await selectWindowsUpdateCache(root, version);
  const directory = await selectMacUpdateCache(root, '1.5.0', ['1.4.0']);
  assert.equal(directory, join(root, 'versions', '1.5.0', 'pending'));
  assert.deepEqual(readdirSync(join(root, 'versions')), ['1.4.0', '1.5.0']);
  assert.deepEqual(readdirSync(root), ['versions']);
});

test('refuses to write or delete through a link that leads out of the cache', async (t) => {
  const folder = makeFolder(t);
  const elsewhere = join(folder, 'elsewhere');
  for (const [index, link] of ['versions', 'versions/1.4.0', 'versions/1.4.0/pending'].entries()) {
    const root = join(folder, `root-${index}`);
    const target = join(elsewhere, String(index));
    mkdirSync(join(root, link, '..'), { recursive: true });
    mkdirSync(join(target, 'kept'), { recursive: true });
    symlinkSync(target, join(root, link));
    for (const touch of [selectWindowsUpdateCache, clearPendingUpdateFiles]) {
      await assert.rejects(touch(root, '1.4.0'), /escapes its owner/, link);
    }
    assert.deepEqual(readdirSync(target), ['kept']);
  }
  const root = join(folder, 'untouched');
  await assert.rejects(selectWindowsUpdateCache(root, '../1.4.0'), /Invalid update cache version/);
  assert.equal(existsSync(root), false);
});
