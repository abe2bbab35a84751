import assert from 'node:assert/strict';
import { renameSync, symlinkSync } from 'node:fs';
import { join, relative } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { folderWith } from '../../../tests/support/folder.ts';
import type { MyFileNode, UploadFailure } from '../records.ts';
import { createTestOwner } from '../test-owner.ts';
import { type DropOptions, queueDropped } from './drop.ts';

const TIMES = { createdAt: '2026-01-01', updatedAt: '2026-01-01' };

/**
 * `calls` lists all calls in order, with "->" for files that may be links to any place. The id of a folder is its
 * path in the space.
 */
function startSpace(t: TestContext, files: Readonly<Record<string, string>>) {
  const home = folderWith(t, files);
  const calls: string[] = [];
  const { owner, signInAs } = createTestOwner();
  const nodes = [folderNode(null, 'taken')];
  const retries: (() => Promise<UploadFailure | undefined>)[] = [];
  /** Number of next responses that are lost after the server has created the folder. */
  let lostResponses = 0;
  const options = {
    client: { owner },
    service: {
      async createFolder(parentId: string | null, name: string) {
        const value = folderNode(parentId, name);
        if (nodes.some(({ id }) => id === value.id)) return { kind: 'name-conflict' } as const;
        nodes.push(value);
        lostResponses -= 1;
        if (lostResponses >= 0) return { kind: 'offline' } as const;
        calls.push(value.id);
        return { kind: 'ok', value } as const;
      },
      async list() {
        const usage = { usedBytes: 0, quotaBytes: 0, maxFileBytes: 0 };
        return { kind: 'live', listing: { nodes, usage } } as const;
      },
    },
    queue: {
      add(
        paths: readonly string[],
        parentId: string | null,
        { root }: { readonly root?: string | undefined } = {},
      ) {
        const arrow = root === undefined ? '->' : '>';
        calls.push(...paths.map((path) => `${relative(home, path)} ${arrow} ${parentId ?? '/'}`));
        return paths.length;
      },
      reject(names: readonly string[], parentId: string | null, failure: string) {
        calls.push(...names.map((name) => `${name} in ${parentId ?? '/'}: ${failure}`));
      },
      rejectFolder(
        name: string,
        parentId: string | null,
        failure: string,
        retry: () => Promise<UploadFailure | undefined>,
      ) {
        calls.push(`${name} in ${parentId ?? '/'}: ${failure}`);
        retries.push(retry);
      },
    },
    log: () => {},
  } satisfies DropOptions;
  return {
    home,
    calls,
    drop: (...names: readonly string[]) =>
      queueDropped(
        names.map((name) => join(home, name)),
        null,
        options,
      ),
    signInAs,
    loseResponse() {
      lostResponses = 1;
    },
    /** Tries all rejected folders again, and returns what happens. */
    async retry() {
      calls.length = 0;
      const failures: (UploadFailure | undefined)[] = [];
      for (const retry of retries) failures.push(await retry());
      return [...calls, ...failures];
    },
  };
}

function folderNode(parentId: string | null, name: string): MyFileNode {
  const content = { byteSize: null, mimeType: null, sha256: null };
  return { id: `${parentId ?? ''}/${name}`, kind: 'folder', parentId, name, ...content, ...TIMES };
}

test('uploads a folder without tool files, and without links that lead out of it', async (t) => {
  const { home, calls, drop } = startSpace(t, {
    id_rsa: 'secret',
    'site/.git/config': '',
    'site/node_modules/a.js': '',
    'site/index.html': '',
    'site/img/b.png': '',
    'taken/a': '',
    'loose.txt': '',
  });
  symlinkSync(join(home, 'id_rsa'), join(home, 'site', 'key'));
  symlinkSync('index.html', join(home, 'site', 'start.html'));
  symlinkSync(home, join(home, 'site', 'img', 'home'));
  assert.deepEqual(await drop('loose.txt', 'site', 'taken', 'missing'), { queued: 5, skipped: 2 });
  assert.deepEqual(calls, [
    'loose.txt -> /',
    'missing -> /',
    '/site',
    'site/index.html > /site',
    'site/start.html > /site',
    'key in /site: not-a-file',
    '/site/img',
    'site/img/b.png > /site/img',
    'home in /site/img: not-a-file',
    'taken in /: name-conflict',
  ]);
});

test('stops at a thousand files and at 32 levels, and shows where', async (t) => {
  const many = Array.from({ length: 1001 }, (_, index) => [`many/${index}`, ''] as const);
  const levels = Array.from({ length: 33 }, (_, index) => `l${index + 1}`).join('/');
  const { calls, drop } = startSpace(t, {
    ...Object.fromEntries(many),
    'many/sub/a': '',
    'next/a': '',
    [`${levels}/a`]: '',
    loose: '',
  });
  assert.deepEqual(await drop('l1'), { queued: 0 });
  const parent = `/${levels.slice(0, -'/l33'.length)}`;
  assert.deepEqual(calls.splice(0).slice(31), [parent, `l33 in ${parent}: too-many-files`]);

  assert.deepEqual(await drop('many', 'loose', 'next'), { queued: 1001 });
  assert.deepEqual(
    calls.filter((line) => !line.startsWith('many/')),
    [
      'loose -> /',
      '/many',
      'many in /many: too-many-files',
      '/next',
      'next in /next: too-many-files',
    ],
  );
});

test('a failed folder stops no other one, and never gets into an existing folder', async (t) => {
  const space = startSpace(t, { 'lost/a': '', 'taken/b': '', 'unread/c': '', 'plans/d': '' });
  space.loseResponse();
  const dropping = space.drop('lost', 'taken', 'unread', 'plans');
  while (space.calls.length === 0) await setImmediate();
  renameSync(join(space.home, 'unread'), join(space.home, 'away'));
  assert.deepEqual(await dropping, { queued: 1 });
  assert.deepEqual(space.calls, [
    'lost in /: offline',
    'taken in /: name-conflict',
    'unread in /: read-failed',
    '/plans',
    'plans/d > /plans',
  ]);
  renameSync(join(space.home, 'away'), join(space.home, 'unread'));
  // The first folder could be a colleague's, who has dropped the same one at the same moment.
  const results = ['name-conflict', 'name-conflict', undefined];
  assert.deepEqual(await space.retry(), ['/unread', 'unread/c > /unread', ...results]);
});

test('fills an inner folder that was created although the response was lost', async (t) => {
  const space = startSpace(t, { 'trip/day 1/food/a': '' });
  const dropping = space.drop('trip');
  while (space.calls.length === 0) await setImmediate();
  space.loseResponse();
  await dropping;
  assert.deepEqual(space.calls, ['/trip', 'day 1 in /trip: offline']);
  const calls = ['/trip/day 1/food', 'trip/day 1/food/a > /trip/day 1/food'];
  assert.deepEqual(await space.retry(), [...calls, undefined]);
  // By now, the folder has content, so it could also be a colleague's.
  assert.deepEqual(await space.retry(), ['name-conflict']);
});

test('a drop does not continue for the next user', async (t) => {
  const { calls, drop, signInAs } = startSpace(t, { 'a/a': '', 'b/b': '', loose: '' });
  const dropping = drop('a', 'b', 'loose');
  signInAs('lena');
  assert.deepEqual(await dropping, { queued: 0 });
  assert.deepEqual(calls, []);

  const nested = startSpace(t, { 'a/b/1': '', 'a/c/1': '' });
  const droppingNested = nested.drop('a');
  while (!nested.calls.includes('/a/b')) await setImmediate();
  nested.signInAs('lena');
  await droppingNested;
  assert.deepEqual(nested.calls, ['/a', '/a/b', 'a/b/1 > /a/b']);
});
