import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { copyFileAtomic } from './atomic-files.ts';
import { ensureFolder, isUnderRoot, readFileBounded } from './files.ts';
import { saveBody } from './save-body.ts';
import { hasContentHash, sha256Of, sha256OfBytes } from './sha256.ts';

function folderOf(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-files-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('reads a complete file up to the limit, and rejects folders, links, pipes and changing files', async (t) => {
  const folder = folderOf(t);
  const at = (name: string) => join(folder, name);
  writeFileSync(at('five'), 'bytes');
  writeFileSync(at('empty'), '');
  const read = async (path: string, maxBytes = 100, followLink = false) => {
    const content = await readFileBounded(path, { maxBytes, followLink });
    if (content.kind === 'read') return String(content.bytes);
    return content.kind === 'too-large' ? content.size : content.kind;
  };

  assert.equal(await read(at('five'), 5), 'bytes');
  assert.equal(await read(at('five'), 4), 5);
  assert.equal(await read(at('empty'), 0), '');
  assert.equal(await read(at('nowhere')), 'failed');
  assert.equal(await read(folder), 'not-a-file');

  // Another program writes to the file while it is being read.
  const { signal } = new AbortController();
  signal.throwIfAborted = () => writeFileSync(at('five'), 'BYTE', { flag: 'r+' });
  utimesSync(at('five'), 1, 1);
  const torn = await readFileBounded(at('five'), { maxBytes: 5, checkModifiedTime: true, signal });
  assert.deepEqual(torn, { kind: 'changed' });
  writeFileSync(at('five'), 'bytes');

  if (process.platform === 'win32') return;
  symlinkSync(at('five'), at('link'));
  assert.equal(await read(at('link')), 'not-a-file');
  assert.equal(await read(at('link'), 100, true), 'bytes');
  // Opening this pipe could wait forever, because no program writes to it.
  execFileSync('mkfifo', [at('pipe')]);
  assert.equal(await read(at('pipe')), 'not-a-file');

  if (process.platform !== 'linux') return;
  // This file has the size 0 but content, like a file that grows while it is being read.
  assert.equal(await read('/proc/self/status'), 'changed');
  assert.equal(await read('/proc/self/status', 0), 1);
});

test('keeps the old file, and no temporary one, when a copy fails', async (t) => {
  const folder = folderOf(t);
  // The longest name that the file system allows.
  const target = join(folder, 'n'.repeat(255));
  writeFileSync(target, 'old');
  await assert.rejects(copyFileAtomic(folder, target));
  assert.equal(readFileSync(target, 'utf8'), 'old');

  writeFileSync(join(folder, 'new'), 'new');
  await copyFileAtomic(join(folder, 'new'), target);
  assert.equal(readFileSync(target, 'utf8'), 'new');
  assert.deepEqual(readdirSync(folder).length, 2);
});

test('saves a response in chunks, and reports whether the network, the disk or the size was the problem', async (t) => {
  const path = join(folderOf(t), 'saved');
  let cancelled = false;
  const responseOf = (...pieces: readonly (string | Error)[]) => {
    const rest = [...pieces];
    return new Response(
      new ReadableStream({
        pull(controller) {
          const piece = rest.shift();
          if (piece === undefined) controller.close();
          else if (piece instanceof Error) controller.error(piece);
          else controller.enqueue(Buffer.from(piece));
        },
        cancel() {
          cancelled = true;
        },
      }),
    );
  };
  const save = async (response: Response, flags = 'w') => {
    await using file = await open(path, flags);
    const { kind } = await saveBody(response, file, 6);
    return [kind, readFileSync(path, 'utf8')];
  };

  assert.deepEqual(await save(responseOf('one', 'two')), ['saved', 'onetwo']);
  assert.deepEqual(await save(new Response(null)), ['saved', '']);
  assert.deepEqual(await save(responseOf('one', new Error('cut'))), ['network-failed', 'one']);
  assert.equal(cancelled, false);
  assert.deepEqual(await save(responseOf('one', 'more', 'rest')), ['too-large', 'one']);
  assert.equal(cancelled, true);
  assert.deepEqual(await save(responseOf('one'), 'r'), ['disk-failed', 'one']);
});

test('compares a file with its hash, without blocking the process', async (t) => {
  const path = join(folderOf(t), 'content');
  writeFileSync(path, 'abc');
  const hash = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';
  for (const [expected, same] of [
    [hash, true],
    [hash.toUpperCase(), false],
    [sha256Of('abd'), false],
    [null, true],
  ] as const) {
    assert.equal(await hasContentHash(path, expected), same, String(expected));
  }
  assert.equal(await hasContentHash(`${path}-gone`, hash), false);

  const large = Buffer.alloc(5_000_000, 'x');
  let turns = 0;
  const timer = setInterval(() => (turns += 1), 0);
  assert.equal(await sha256OfBytes(large), sha256Of(large));
  clearInterval(timer);
  assert.ok(turns > 0);
});

test('creates a folder, and keeps a file that had its name', async (t) => {
  const folder = folderOf(t);
  writeFileSync(join(folder, 'name'), 'kept');
  await ensureFolder(join(folder, 'name'));
  await ensureFolder(join(folder, 'name'));
  const [created = '', kept = '', ...others] = readdirSync(folder).sort();
  assert.deepEqual([created, others], ['name', []]);
  assert.equal(readFileSync(join(folder, kept), 'utf8'), 'kept');
});

test('denies access to a folder in any letter case, if the system ignores the case', (t) => {
  const isRefused = (path: string) => isUnderRoot('/data/Library/', path);
  assert.ok(isRefused('/data/Library') && isRefused('/data/Library/a'));
  assert.ok(!isRefused('/data/Library-2/a') && !isRefused('/data'));
  assert.equal(isRefused('/DATA/library/a'), process.platform !== 'linux');
  t.mock.property(process, 'platform', 'darwin');
  assert.ok(isRefused('/DATA/library/a'));
});
