import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { readContent } from './content.ts';

test('reads no file to which a link leads out of the root', async (t) => {
  const folder = folderWith(t, { 'home/a.txt': 'a', 'keys/id_rsa': 'secret' });
  for (const [link, target] of [
    ['home/out', 'keys'],
    ['home/same.txt', 'home/a.txt'],
    // Some users have moved their home folder to another disk.
    ['moved', 'home'],
  ] as const) {
    symlinkSync(join(folder, target), join(folder, link));
  }
  const cases = [
    ['home/a.txt', 'home', 'read'],
    ['moved/a.txt', 'moved', 'read'],
    ['home/a.txt', 'moved', 'read'],
    ['home/same.txt', 'home', 'not-a-file'],
    ['home/out/id_rsa', 'home', 'not-a-file'],
    ['moved/out/id_rsa', 'moved', 'not-a-file'],
    ['home/out/id_rsa', 'moved', 'not-a-file'],
    ['home/gone/a.txt', 'home', 'read-failed'],
    // Outside of the root, only the file itself must not be a link.
    ['home/out/id_rsa', 'keys', 'read'],
  ] as const;
  const { signal } = new AbortController();
  for (const [path, root, expected] of cases) {
    const options = { maxBytes: 100, followLink: false, root: join(folder, root), signal };
    const result = await readContent(join(folder, path), options);
    assert.equal(result.kind === 'read' ? 'read' : result.failure, expected, `${path} in ${root}`);
  }
  const inside = { maxBytes: 100, followLink: true, root: join(folder, 'home'), signal };
  assert.equal((await readContent(join(folder, 'home/same.txt'), inside)).kind, 'read');
});
