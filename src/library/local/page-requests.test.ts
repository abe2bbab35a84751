import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { EOL, tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { LibraryIndex } from './harness-index.ts';
import { registerLibraryIpcHandlers } from './page-requests.ts';

test('deletes only files that the harness lists, one after another, and no attachments', async (t) => {
  const { at, ask, actions, messages } = start(t);
  symlinkSync(at('attachments'), at('shortcut'));
  symlinkSync(at('attachments', 'kept'), at('link'));
  const [hidden, link] = [at('shortcut', 'kept'), at('link')];
  const [a, b, kept, gone] = [at('a'), at('b'), at('attachments', 'kept'), at('gone')];
  messages.push('The file is being used by another process.');
  assert.deepEqual(await ask('trash', [b, a, b, kept, hidden, link, gone, '/etc/passwd']), {
    results: [
      { path: b, ok: false, reason: 'busy', message: 'The file is being used by another process.' },
      { path: a, ok: true },
      { path: kept, ok: false, reason: 'not-indexed' },
      { path: hidden, ok: false, reason: 'not-indexed' },
      // Only the link itself is deleted.
      { path: link, ok: true },
      { path: gone, ok: false, reason: 'missing' },
      { path: '/etc/passwd', ok: false, reason: 'not-indexed' },
    ],
  });
  assert.deepEqual(actions, [`trash ${b}`, `trash ${a}`, `trash ${link}`]);
});

test('a page opens, shows and reads files that the agent has created', async (t) => {
  const { at, ask, actions, messages } = start(t);
  const a = at('a');
  assert.deepEqual(await ask('open', a), { path: a, ok: true });
  messages.push('There is no program for it.');
  const unshown = { path: a, ok: false, reason: 'failed', message: 'There is no program for it.' };
  assert.deepEqual(await ask('reveal', a), unshown);
  const read = (path: string, maxBytes: number) => ask('read-file', { path, maxBytes });
  const bytes = Buffer.from('letter a');
  assert.deepEqual(await read(a, 8), { path: a, ok: true, name: 'a', size: 8, bytes });
  const tooLarge = { path: a, ok: false, reason: 'too-large', size: 8, maxBytes: 7 };
  assert.deepEqual(await read(a, 7), tooLarge);
  const folder = at('attachments');
  const noFile = { path: folder, ok: false, reason: 'failed', message: 'not a regular file' };
  assert.deepEqual(await read(folder, 7), noFile);
  assert.deepEqual(await ask('copy-paths', [a, folder, a]), { ok: true, count: 2 });
  assert.deepEqual(actions, [`open ${a}`, `reveal ${a}`, `copy ${a}${EOL}${folder}`]);
  await assert.rejects(ask('read-file', a), /A read request \{ path, maxBytes \} is required/);
});

test('does nothing while the harness does not respond', async (t) => {
  const { at, ask, actions } = start(t, () => Promise.reject(new Error('Harness is not running')));
  const unavailable = (path: string) => ({ path, ok: false, reason: 'unavailable' });
  const paths = [at('a'), at('attachments', 'kept')];
  assert.deepEqual(await ask('trash', paths), { results: paths.map(unavailable) });
  assert.deepEqual(await ask('open', at('a')), unavailable(at('a')));
  assert.deepEqual(actions, []);
});

/** Creates a folder with files. By default, the harness lists all of them. */
function start(t: TestContext, index?: LibraryIndex) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-library-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const at = (...names: readonly string[]) => join(folder, ...names);
  mkdirSync(at('attachments'));
  for (const name of ['a', 'b']) writeFileSync(at(name), `letter ${name}`);
  writeFileSync(at('attachments', 'kept'), '');

  const actions: string[] = [];
  const messages: string[] = [];
  const act = (verb: string) => async (path: string) => {
    actions.push(`${verb} ${path}`);
    return messages.shift() ?? '';
  };
  const handlers = new Map<string, (values: readonly unknown[]) => unknown>();
  const listed = async (paths: readonly string[]) =>
    new Set(paths.filter((path) => path.startsWith(folder)));
  registerLibraryIpcHandlers({
    requests: {
      handle: ({ channel }, handler) =>
        void handlers.set(channel, (values) => handler(values, Object(undefined))),
    } as PageRequestRegistry,
    platform: {
      openPath: act('open'),
      revealPath: act('reveal'),
      trashPath: act('trash'),
      clipboard: { writeText: async (text) => void actions.push(`copy ${text}`) },
    },
    indexedPaths: index ?? listed,
    trashablePaths: index ?? listed,
    protectedRoots: [at('attachments')],
    log() {},
  });
  const ask = async (action: string, ...values: readonly unknown[]) =>
    handlers.get(`library:${action}`)?.(values);
  return { at, ask, actions, messages };
}
