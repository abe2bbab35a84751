import assert from 'node:assert/strict';
import { symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { folderWith } from '../../../tests/support/folder.ts';
import { eventually } from '../../../tests/support/until.ts';
import { sha256Of } from '../../common/sha256.ts';
import { type Wait, wait } from '../../common/wait.ts';
import type { MyFilesCallAnswer } from '../contracts.ts';
import type { MyFileNode, UploadFailure, UploadsSnapshot } from '../records.ts';
import { createTestOwner } from '../test-owner.ts';
import { createMyFilesUploadQueue } from './queue.ts';
import type { StoragePut } from './storage-put.ts';

type Fields = Readonly<Record<string, unknown>>;
type Refusal = Exclude<MyFilesCallAnswer, { readonly kind: 'ok' }>;

interface Script {
  /** First responses of the server for each step. Later ones are successful. */
  readonly begin?: readonly (Refusal | ((response: Fields) => Fields))[];
  readonly complete?: readonly (Refusal | ((response: Fields) => Fields))[];
  /** First responses of the storage. */
  readonly store?: readonly (number | Error | { readonly status: number; readonly body: string })[];
  readonly interactiveNames?: boolean;
  /** Called instead of waiting for a timer. */
  readonly wait?: Wait;
}

const TIMES = { createdAt: '2026-01-01T00:00:00Z', updatedAt: '2026-01-01T00:00:00Z' };
const inMinutes = (count: number) => new Date(Date.now() + count * 60_000).toISOString();
const refusal = (kind: Refusal['kind'], body: Fields = {}): Refusal => ({
  kind,
  body: { error: kind.replaceAll('-', '_'), ...body },
});

/** Creates a queue with scripted responses. `requests` lists the requests to server and storage in order. */
function startQueue(t: TestContext, script: Script = {}) {
  const folder = folderWith(t, { 'a.txt': 'aaaa', 'b.txt': 'b' });
  const [begin, complete, store] = [
    [...(script.begin ?? [])],
    [...(script.complete ?? [])],
    [...(script.store ?? [])],
  ];
  const requests: string[] = [];
  const begun: Fields[] = [];
  const files = new Map<string, Fields>();
  const pushes: UploadsSnapshot[] = [];
  const notes: string[] = [];
  const log: string[] = [];
  const { owner, signInAs } = createTestOwner();
  let storageOpen = Promise.withResolvers<void>();
  storageOpen.resolve();
  let listed: readonly MyFileNode[] | undefined;

  const put: StoragePut = async ({ url, signal }) => {
    requests.push(`PUT ${url.slice('https://storage.test/'.length)}`);
    await Promise.race([
      storageOpen.promise,
      new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
    ]);
    const response = store.shift() ?? 200;
    if (response instanceof Error) throw response;
    return typeof response === 'number' ? { status: response, body: '' } : response;
  };

  const queue = createMyFilesUploadQueue({
    client: {
      owner,
      async call(_method, [, id = ''], body = {}) {
        if (id) {
          requests.push(`complete ${id}`);
          const file = { ...files.get(id), status: 'active' };
          const next = complete.shift() ?? ((response: Fields) => response);
          if (typeof next !== 'function') return next;
          return { kind: 'ok', value: { status: 200, body: { file: next(file) } } };
        }
        const { name, parentId, byteSize, sha256, replaceTargetId } = body;
        begun.push(body);
        requests.push(`begin ${name}`);
        const next = begin.shift() ?? ((response: Fields) => response);
        if (typeof next !== 'function') return next;
        const fileId = String(replaceTargetId ?? `f${begun.length}`);
        const file = { id: fileId, kind: 'file', name, parentId, byteSize, sha256, ...TIMES };
        files.set(fileId, file);
        const upload = {
          url: `https://storage.test/${fileId}`,
          headers: { 'Content-Type': 'text/plain', 'Content-Length': String(byteSize) },
          expiresAt: inMinutes(10),
        };
        const response = { file: { ...file, status: 'pending' }, upload, uploadChoiceProtocol: 1 };
        return { kind: 'ok', value: { status: 201, body: next(response) } };
      },
      async list() {
        requests.push('list');
        const usage = { usedBytes: 0, quotaBytes: 0, maxFileBytes: 0 };
        return listed ? { kind: 'ok', value: { nodes: listed, usage } } : { kind: 'offline' };
      },
      async remove(id) {
        requests.push(`DELETE ${id}`);
        return { kind: 'ok', value: null };
      },
    },
    appOrigin: 'https://app.test',
    put,
    log: (line) => log.push(line),
    push: (snapshot) => pushes.push(snapshot),
    uploaded: () => notes.push('uploaded'),
    refused: () => notes.push('refused'),
    async replaced(id) {
      notes.push(`replaced ${id}`);
    },
    interactiveNames: script.interactiveNames ?? false,
    wait: script.wait ?? wait,
  });
  t.after(queue.discard);
  const rows = () => queue.snapshot().uploads;

  return {
    queue,
    requests,
    begun,
    pushes,
    notes,
    log,
    rows,
    at: (name: string) => join(folder, name),
    /** Returns name and state of each row, such as "a.txt done". */
    states: () => rows().map(({ name, status, failure }) => [name, failure ?? status].join(' ')),
    async ended() {
      const still = ['queued', 'preparing', 'uploading', 'completing'];
      await eventually(() => rows().every(({ status }) => !still.includes(status)));
    },
    signInAs,
    /** Lets the server list these files. Until then, it cannot be reached for a listing. */
    goOnline(...nodes: readonly MyFileNode[]) {
      listed = nodes;
    },
    /** Blocks all uploads to the storage until the returned function is called. */
    holdStorage() {
      storageOpen = Promise.withResolvers();
      return storageOpen.resolve;
    },
  };
}

const TARGET: MyFileNode = {
  id: 'old',
  kind: 'file',
  parentId: 'papers',
  name: 'Report.txt',
  byteSize: 1,
  mimeType: null,
  sha256: 'e'.repeat(64),
  ...TIMES,
};

test('uploads three files at once, but starts direct uploads without waiting', async (t) => {
  const space = startQueue(t);
  const { queue, at } = space;
  const openStorage = space.holdStorage();
  assert.equal(queue.add([at('a.txt'), at('b.txt'), at('a.txt'), at('b.txt')], 'papers'), 4);
  await eventually(() => space.requests.filter((step) => step.startsWith('PUT')).length === 3);
  assert.deepEqual(space.states(), [
    'a.txt uploading',
    'b.txt uploading',
    'a.txt uploading',
    'b.txt queued',
  ]);
  const created = queue.uploadBytes(Buffer.from('new'), null, { name: 'note.md' });
  await eventually(() => space.requests.includes('PUT f4'));
  queue.dismiss(space.rows()[0]?.id ?? '');
  assert.equal(space.rows().length, 4, 'what goes up cannot be dismissed');

  openStorage();
  const response = await created;
  assert.equal(response.kind === 'uploaded' && response.node.name, 'note.md');
  await space.ended();
  assert.deepEqual(space.states(), ['a.txt done', 'b.txt done', 'a.txt done', 'b.txt done']);
  const [first] = space.begun.filter(({ name }) => name === 'a.txt');
  assert.deepEqual(first, {
    parentId: 'papers',
    name: 'a.txt',
    byteSize: 4,
    mimeType: 'text/plain',
    sha256: sha256Of('aaaa'),
  });
  assert.ok(space.notes.includes('uploaded'));
});

test('sends lost content again, and deletes a pending record unless the file may have been saved', async (t) => {
  const incomplete = refusal('upload-incomplete');
  const withoutExpiry = (response: Fields) => ({
    ...response,
    upload: { ...Object(response.upload), expiresAt: undefined },
  });
  const first = ['begin a.txt', 'PUT f1', 'complete f1'];
  const second = ['begin a.txt', 'PUT f2', 'complete f2'];
  const cases: readonly (readonly [Script, string, readonly string[]])[] = [
    [
      { complete: [incomplete, incomplete, incomplete] },
      'upload-incomplete',
      [...first, 'PUT f1', 'complete f1', 'DELETE f1', ...second, 'DELETE f2'],
    ],
    [{ complete: [incomplete] }, 'done', [...first, 'PUT f1', 'complete f1']],
    [
      { begin: [withoutExpiry], complete: [incomplete] },
      'done',
      [...first, 'DELETE f1', ...second],
    ],
    [{ complete: [{ kind: 'offline' }] }, 'offline', first],
    [{ complete: [{ kind: 'failed' }] }, 'failed', first],
    [{ complete: [{ kind: 'failed', body: { message: 'Bad gateway' } }] }, 'failed', first],
    // A gateway can respond like this after the server has saved the file.
    [{ complete: [refusal('failed')] }, 'failed', first],
    [
      { complete: [refusal('storage-unavailable')] },
      'storage-unavailable',
      [...first, 'DELETE f1'],
    ],
    [{ complete: [refusal('quota-exceeded')] }, 'quota-exceeded', first],
    [
      { complete: [incomplete], store: [200, new Error('No connection')] },
      'offline',
      [...first, 'PUT f1'],
    ],
    [{ store: [new Error('No connection')] }, 'offline', ['begin a.txt', 'PUT f1', 'DELETE f1']],
    [{ store: [403] }, 'storage-unavailable', ['begin a.txt', 'PUT f1', 'DELETE f1']],
    [{ store: [{ status: 409, body: '<Code>FileAlreadyExists</Code>' }] }, 'done', first],
  ];
  for (const [script, end, steps] of cases) {
    const space = startQueue(t, script);
    space.queue.add([space.at('a.txt')], null);
    await space.ended();
    assert.deepEqual(space.states(), [`a.txt ${end}`]);
    assert.deepEqual(space.requests, steps);
  }
});

test('uploads wait while a server cannot be reached or is restarting', async (t) => {
  const cases: readonly (readonly [failure: string, Script])[] = [
    ['offline', { store: Array<Error>(8).fill(new Error('No connection')) }],
    ['storage-unavailable', { store: Array<number>(8).fill(503) }],
    // A gateway responds like this for the app server.
    ['failed', { begin: Array<Refusal>(8).fill({ kind: 'failed' }) }],
  ];
  for (const [failure, script] of cases) {
    const delays: number[] = [];
    let proceed = () => {};
    const wait: Wait = (delay, signal) =>
      new Promise((resolve) => {
        delays.push(delay);
        proceed = resolve;
        signal.addEventListener('abort', () => resolve());
      });
    const space = startQueue(t, { ...script, wait });
    const { queue, at, states } = space;
    const count = (state: string) => states().filter((one) => one === `b.txt ${state}`).length;
    queue.add(Array<string>(20).fill(at('b.txt')), null);
    await eventually(() => count(failure) === 3);
    for (const delay of [2000, 4000]) {
      await eventually(() => delays.at(-1) === delay);
      assert.equal(count('queued'), 17);
      proceed();
    }
    await eventually(() => delays.at(-1) === 8000);
    assert.equal(space.requests.filter((step) => step === 'list').length, 2);

    // The user does not want to wait, but there still is no connection.
    assert.equal(queue.retry(space.rows()[0]?.id ?? ''), true);
    await eventually(() => delays.length === 4 && count(failure) === 5);
    assert.deepEqual([delays.at(-1), count('queued')], [2000, 15]);
    space.goOnline();
    proceed();
    await space.ended();
    assert.equal(count('done'), 15);
  }
});

test('a waiting upload goes first if the server is too slow to list the files', async (t) => {
  const space = startQueue(t, {
    store: Array<Error>(5).fill(new Error('No connection')),
    wait: async () => {},
  });
  space.queue.add(Array<string>(10).fill(space.at('b.txt')), null);
  await space.ended();
  const expected = [...Array(7).fill('b.txt done'), ...Array(3).fill('b.txt offline')];
  assert.deepEqual(space.states().sort(), expected);
});

test('a folder waits for the server, but not forever if something refuses it', async (t) => {
  const space = startQueue(t, { wait: () => setImmediate() });
  const { queue, rows, states, requests } = space;
  let retries = 0;
  const retryWith = (failure?: UploadFailure) => async () => {
    retries += 1;
    return failure;
  };
  queue.rejectFolder('site', null, 'offline', retryWith('offline'));
  queue.rejectFolder('taken', null, 'name-conflict', retryWith());
  await eventually(() => requests.length > 10);
  assert.deepEqual(states(), ['site queued', 'taken name-conflict']);

  // The server lists the files, but a web filter refuses the folder.
  space.goOnline();
  retries = 0;
  await eventually(() => states()[0] === 'site offline');
  assert.equal(retries, 4);

  for (const { id } of rows()) assert.equal(queue.retry(id), true);
  await eventually(() => states().join() === 'site offline');
  queue.dismiss(rows()[0]?.id ?? '');
  assert.deepEqual(states(), []);
});

test('a successful upload ends the wait, because a long listing may never arrive', async (t) => {
  const wait: Wait = (_, signal) =>
    new Promise((resolve) => signal.addEventListener('abort', () => resolve()));
  const space = startQueue(t, { store: [new Error('Stalled')], wait });
  space.queue.add(Array<string>(10).fill(space.at('b.txt')), null);
  await space.ended();
  assert.deepEqual(space.states().sort(), [...Array(9).fill('b.txt done'), 'b.txt offline']);
});

test('replaces a file, and keeps the old version after a failure', async (t) => {
  const space = startQueue(t, { complete: [refusal('failed')] });
  assert.equal(space.queue.replace(space.at('a.txt'), { ...TARGET, kind: 'folder' }), 0);
  assert.equal(space.queue.replace(space.at('a.txt'), TARGET), 1);
  await space.ended();
  assert.deepEqual(space.states(), ['Report.txt failed']);
  assert.equal(space.queue.retry(space.rows()[0]?.id ?? ''), true);
  await space.ended();
  assert.deepEqual(space.states(), ['Report.txt done']);
  const { replaceTargetId, replaceExpectedSha256, parentId } = space.begun[1] ?? {};
  assert.deepEqual(
    [replaceTargetId, replaceExpectedSha256, parentId],
    ['old', TARGET.sha256, 'papers'],
  );
  assert.ok(!space.requests.includes('DELETE old'));
  assert.deepEqual(space.notes, ['replaced old', 'uploaded']);
});

test('reports a conflict if the server kept the version of a colleague', async (t) => {
  const theirs = (file: Fields) => ({ ...file, sha256: 'b'.repeat(64) });
  const withoutHash = (file: Fields) => ({ ...file, sha256: undefined });
  const upperCase = (file: Fields) => ({ ...file, sha256: String(file.sha256).toUpperCase() });
  const space = startQueue(t, { complete: [theirs, theirs, withoutHash, upperCase] });
  const { queue, at } = space;
  queue.replace(at('a.txt'), TARGET);
  await space.ended();
  // The page still shows the old version, and would ask to replace that one again.
  assert.deepEqual(space.notes, ['uploaded']);
  queue.reject(['Report.txt'], 'papers', 'replace-conflict');
  assert.deepEqual(space.notes, ['uploaded', 'uploaded']);
  queue.dismiss(space.rows()[1]?.id ?? '');
  const replace = { id: 'old', sha256: TARGET.sha256 ?? '' };
  assert.deepEqual(
    await queue.uploadBytes(Buffer.from('mine'), null, { name: 'Report.txt', replace }),
    { kind: 'failed', failure: 'replace-conflict' },
  );
  queue.replace(at('a.txt'), TARGET);
  queue.replace(at('b.txt'), TARGET);
  await space.ended();
  assert.deepEqual(space.states(), [
    'Report.txt replace-conflict',
    'Report.txt done',
    'Report.txt done',
  ]);
  assert.ok(!space.requests.includes('DELETE old'));
});

test('reports no conflict if the server has kept this version after all', async (t) => {
  const space = startQueue(t, { complete: [refusal('replace-conflict')] });
  space.goOnline({ ...TARGET, sha256: sha256Of('aaaa') });
  space.queue.replace(space.at('a.txt'), TARGET);
  await space.ended();
  assert.deepEqual(space.states(), ['Report.txt done']);
});

test('uploads two new versions of one file one after the other', async (t) => {
  const { queue, requests } = startQueue(t);
  const replace = { id: 'old', sha256: TARGET.sha256 ?? '' };
  await Promise.all(
    ['one', 'two'].map((name) => queue.uploadBytes(Buffer.from(name), null, { name, replace })),
  );
  const steps = (name: string) => [`begin ${name}`, 'PUT old', 'complete old'];
  assert.deepEqual(requests, [...steps('one'), ...steps('two')]);
});

test('asks the user about an existing name, and again if the server does', async (t) => {
  const [active, deleted] = ['a', 'd'].map((digit) => ({
    id: digit,
    name: 'a.txt',
    sha256: digit.repeat(64),
  }));
  const candidates = [
    { ...active, state: 'active' },
    { ...deleted, state: 'deleted', deletedAt: '2026-02-02' },
    { ...deleted, state: 'deleted' },
    { ...active, sha256: 'A'.repeat(64), state: 'active' },
  ];
  const taken = refusal('upload-choice-required', { candidates });
  const space = startQueue(t, { interactiveNames: true, begin: Array(5).fill(taken) });
  const { queue } = space;
  queue.add([space.at('a.txt')], null);
  await space.ended();
  const [row] = space.rows();
  assert.ok(row);
  assert.deepEqual(row.candidates, candidates.slice(0, 2));
  assert.equal(queue.choose(row.id, 'update', 'elsewhere'), false);
  assert.equal(queue.choose(row.id, 'update', 'd'), true);
  await space.ended();
  assert.equal(queue.choose(row.id, 'new'), true);
  await space.ended();
  assert.deepEqual(
    space.begun.map(({ nameConflictPolicy, replaceTargetId, restoreExpectedDeletedAt }) => [
      nameConflictPolicy,
      replaceTargetId,
      restoreExpectedDeletedAt,
    ]),
    [
      ['ask', undefined, undefined],
      [undefined, 'd', '2026-02-02'],
      ['new', undefined, undefined],
    ],
  );
  // The server asks although the user has chosen a new name.
  assert.deepEqual(space.states(), ['a.txt upload-choice-required']);

  assert.equal(queue.retry(row.id), true);
  await space.ended();
  assert.deepEqual(space.states(), ['a.txt awaiting-choice']);
  writeFileSync(space.at('a.txt'), 'edited');
  queue.choose(row.id, 'update', 'a');
  await space.ended();
  assert.deepEqual(space.states(), ['a.txt changed']);
  assert.deepEqual(
    await queue.uploadFile(space.at('b.txt'), null, undefined, { namePolicy: 'ask' }),
    {
      kind: 'failed',
      failure: 'upload-choice-required',
      candidates: row.candidates,
    },
  );
});

test('uploads nothing if the server would choose another name by itself', async (t) => {
  const cases: readonly (readonly [(response: Fields) => Fields, string])[] = [
    [(response) => ({ ...response, uploadChoiceProtocol: 2 }), 'upload-choice-unsupported'],
    [
      (response) => ({ ...response, file: { ...Object(response.file), name: 'a (2).txt' } }),
      'name-conflict',
    ],
  ];
  for (const [change, failure] of cases) {
    const space = startQueue(t, { interactiveNames: true, begin: [change] });
    space.queue.add([space.at('a.txt')], null);
    await space.ended();
    assert.deepEqual(space.states(), [`a.txt ${failure}`]);
    assert.deepEqual(space.requests, ['begin a.txt', 'DELETE f1']);
  }
});

test('sends no file to another program on this computer', async (t) => {
  const local = (response: Fields) => ({
    ...response,
    upload: { ...Object(response.upload), url: 'http://127.0.0.1:8080/f1' },
  });
  const space = startQueue(t, { begin: [local] });
  space.queue.add([space.at('a.txt')], null);
  await space.ended();
  assert.deepEqual([...space.states(), ...space.requests], ['a.txt failed', 'begin a.txt']);
});

test('normalizes file names from macOS', async (t) => {
  const space = startQueue(t, { interactiveNames: true });
  writeFileSync(space.at('e\u0301.txt'), '');
  space.queue.add([space.at('e\u0301.txt')], null);
  await space.ended();
  assert.deepEqual(space.states(), ['\u00e9.txt done']);
});

test('shows why a file cannot be uploaded, and the limits', async (t) => {
  const usage = { usedBytes: 90, quotaBytes: 100, maxFileBytes: 0 };
  const full = refusal('quota-exceeded', { usage });
  const existing = { id: 'there', kind: 'file', name: 'a.txt', parentId: null, ...TIMES };
  const space = startQueue(t, { begin: [full, refusal('duplicate-file', { existing })] });
  const { queue, at } = space;
  writeFileSync(at('huge'), '');
  truncateSync(at('huge'), 100 * 1024 * 1024 + 1);
  queue.add([at('missing'), at('.'), at('huge')], null);
  queue.reject(['many'], null, 'too-many-files');
  await space.ended();
  assert.deepEqual(
    space.rows().map(({ failure, maxFileBytes }) => [failure, maxFileBytes]),
    [
      ['read-failed', undefined],
      ['not-a-file', undefined],
      ['file-too-large', 100 * 1024 * 1024],
      ['too-many-files', undefined],
    ],
  );
  assert.deepEqual(space.requests, []);
  assert.equal(queue.retry(space.rows()[3]?.id ?? ''), false);
  for (const { id } of space.rows()) queue.dismiss(id);
  assert.deepEqual(space.rows(), []);

  queue.add([at('b.txt')], null);
  await space.ended();
  const { status, usedBytes, quotaBytes, remainingBytes } = space.rows()[0] ?? {};
  assert.deepEqual([status, usedBytes, quotaBytes, remainingBytes], ['failed', 90, 100, 10]);
  const response = await queue.uploadFile(at('a.txt'), null);
  assert.equal(response.kind === 'skipped' && response.existing?.id, 'there');
});

test('a link to a file is uploaded if the user picked it, not if the agent made it', async (t) => {
  const space = startQueue(t, { interactiveNames: true });
  const { queue, at } = space;
  symlinkSync(at('a.txt'), at('link.txt'));
  queue.add([at('link.txt')], null);
  queue.add([at('link.txt')], null, { followLinks: false });
  await space.ended();
  assert.deepEqual(space.states(), ['link.txt done', 'link.txt not-a-file']);
  assert.equal(queue.retry(space.rows()[1]?.id ?? ''), true);
  await space.ended();
  assert.deepEqual(space.states(), ['link.txt done', 'link.txt not-a-file']);
});

test('the row of a folder stays until the folder was tried again', async (t) => {
  const { queue, rows, states, at, ended } = startQueue(t);
  const walked = Promise.withResolvers<undefined>();
  queue.rejectFolder('site', null, 'name-conflict', () => {
    queue.add([at('a.txt'), at('b.txt'), at('a.txt')], 'site');
    return walked.promise;
  });
  assert.equal(queue.retry(rows()[0]?.id ?? ''), true);
  await eventually(() => states().every((state) => !state.includes('queued')));
  assert.equal(states()[0], 'site preparing');
  walked.resolve(undefined);
  await ended();
  assert.deepEqual(states(), ['a.txt done', 'b.txt done', 'a.txt done']);
});

test('ends all uploads when the user signs out', async (t) => {
  const space = startQueue(t);
  const { queue, at } = space;
  const openStorage = space.holdStorage();
  queue.add([at('a.txt')], null);
  const waiting = queue.uploadFile(at('b.txt'), null);
  await eventually(() => space.requests.filter((step) => step.startsWith('PUT')).length === 2);
  space.signInAs('lena');
  openStorage();
  assert.deepEqual(await waiting, { kind: 'failed', failure: 'signed-out' });
  await eventually(() => space.rows().length === 0);

  space.holdStorage();
  queue.add([at('a.txt'), at('b.txt'), at('a.txt')], null);
  await eventually(() => space.requests.filter((step) => step.startsWith('PUT')).length === 5);
  queue.discard();
  assert.deepEqual(space.rows(), []);
  queue.add([at('b.txt')], null);
  await eventually(() => space.states()[0] === 'b.txt uploading');
  assert.equal(
    space.requests.some((step) => /^(complete|DELETE)/.test(step)),
    false,
  );
});

test('pushes at most four snapshots per second to the page, and always the last one', async (t) => {
  const space = startQueue(t);
  const began = performance.now();
  space.queue.add(
    Array.from({ length: 1000 }, () => space.at('b.txt')),
    null,
  );
  await space.ended();
  await eventually(
    () => space.pushes.at(-1)?.uploads.every(({ status }) => status === 'done') ?? false,
  );
  const seconds = (performance.now() - began) / 1000;
  assert.ok(space.pushes.length <= 4 * seconds + 2);
});
