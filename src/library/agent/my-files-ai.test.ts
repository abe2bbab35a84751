import assert from 'node:assert/strict';
import { readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Of } from '../../common/sha256.ts';
import { createTestOwner } from '../test-owner.ts';
import { createAgentScope } from './scope.ts';
import { startTestAgent } from './test-agent.ts';

test('accepts only valid requests, and only for the user whose files the agent has seen', async (t) => {
  const { ask, execute, signIn, put, workspace } = startTestAgent(t);
  put('a.txt', 'one');
  const sha256 = sha256Of('one');
  const bad: readonly (readonly [action: string, fields: object])[] = [
    ['find', { query: 'q'.repeat(256) }],
    ['find', { offset: '0' }],
    ['find', { kind: 'link' }],
    ['sing', {}],
    ['read', { id: ' ' }],
    ['update', { id: 'a.txt', sha256 }],
    ['update', { id: 'a.txt', sha256, text: '', edits: [{ oldText: 'a', newText: '' }] }],
    ['update', { id: 'a.txt', sha256, edits: [{ oldText: '', newText: '' }] }],
    ['update', { id: 'a.txt', sha256: 'ABC', text: '' }],
    ['upload', { workspace, paths: Array(201).fill('a') }],
    ['upload', { workspace, paths: ['a'], nameConflict: 'replace' }],
  ];
  for (const [action, fields] of bad) {
    assert.deepEqual(await ask(action, fields), { kind: 'bad-request' }, JSON.stringify(fields));
  }
  assert.deepEqual(await ask('read', { id: 'a.txt', scope: 'old' }), { kind: 'scope-changed' });
  assert.deepEqual(await ask('sing', { scope: 'old' }), { kind: 'scope-changed' });
  assert.equal((await ask('find', { scope: 'old' })).scope, 'first');
  assert.deepEqual(await execute([], new AbortController().signal), { kind: 'bad-request' });
  assert.deepEqual(await execute({ action: 'find' }, AbortSignal.abort()), { kind: 'cancelled' });
  signIn(undefined);
  assert.deepEqual(await ask('find'), { kind: 'signed-out' });
});

test('an edit changes one place of a file, and fails if there is none or more than one', async (t) => {
  const { ask, put, text, uploads } = startTestAgent(t);
  const { sha256 } = put('notes.txt', '\ufeffaaa bb\r\n');
  const edit = (...edits: readonly (readonly [oldText: string, newText: string])[]) =>
    ask('update', {
      id: 'notes.txt',
      sha256,
      edits: edits.map(([oldText, newText]) => ({ oldText, newText })),
    });
  assert.deepEqual(await edit(['aa', 'b']), { kind: 'edit-not-unique' });
  assert.deepEqual(await edit(['bb', 'c'], ['bb', 'd']), { kind: 'edit-not-found' });
  assert.deepEqual(await edit(['bb', '\ud83d']), { kind: 'not-text' });
  assert.deepEqual(uploads, []);
  const saved = await edit(['bb', '$&'], ['a $', 'a: $']);
  assert.deepEqual([saved.kind, saved.verified], ['ok', true]);
  assert.equal(text('notes.txt'), '\ufeffaaa: $&\r\n');
  // The agent only knows the earlier version.
  assert.deepEqual(await edit(['aaa', 'b']), { kind: 'replace-conflict' });
  assert.equal(
    (await ask('update', { id: 'notes.txt', sha256, text: '' })).kind,
    'replace-conflict',
  );
  assert.equal(uploads.length, 1);
});

test('reads and writes only text files', async (t) => {
  const { ask, put, uploads } = startTestAgent(t);
  const limit = 4 * 1024 * 1024;
  put('picture.png', 'png');
  put('latin.txt', Buffer.from('é', 'latin1'));
  put('zero.txt', 'a\0b');
  put('large.txt', Buffer.alloc(limit + 1, 'a'));
  for (const [id, kind] of [
    ['picture.png', 'unsupported'],
    ['latin.txt', 'not-text'],
    ['zero.txt', 'not-text'],
    ['large.txt', 'too-large'],
    ['nowhere.txt', 'not-found'],
  ] as const) {
    assert.deepEqual(await ask('read', { id }), { kind, scope: 'first' });
  }
  const create = async (name: string, text = 'new') => (await ask('create', { name, text })).kind;
  for (const name of ['a/b.md', '..', 'a.exe', 'a\n.md', `${'a'.repeat(253)}.md`, 'notes']) {
    assert.equal(await create(name), 'invalid-name', name);
  }
  assert.equal(await create('b.md', 'é'.repeat(limit / 2 + 1)), 'too-large');
  assert.deepEqual(uploads, []);
  assert.equal(await create(' README '), 'ok');
  assert.equal(await create('Plan.MD', 'a'.repeat(limit)), 'ok');
  assert.deepEqual(uploads, ['README', 'Plan.MD']);
});

test('reports a save as unverified if it may have succeeded', async (t) => {
  const { ask, put, uploads, duringUpload, signIn, goOffline } = startTestAgent(t);
  const { sha256 } = put('a.txt', 'one');
  const save = () => ask('update', { id: 'a.txt', sha256, text: 'two' });
  for (const [failure, kind] of [
    ['storage-unavailable', 'save-unverified'],
    ['quota-exceeded', 'quota-exceeded'],
  ] as const) {
    duringUpload(() => failure);
    assert.deepEqual(await save(), { kind });
  }
  duringUpload(() => {
    signIn('second');
    return undefined;
  });
  const { kind, message } = await save();
  assert.equal(kind, 'save-unverified');
  assert.match(String(message), /^Sign-in changed\./);
  assert.equal(uploads.length, 3);
  goOffline();
  assert.deepEqual(await ask('create', { name: 'b.txt', text: 'b', workspace: null }), {
    kind: 'no-workspace',
    stage: 'workspace',
  });
  assert.deepEqual(await save(), { kind: 'save-unverified' });
  assert.deepEqual(await ask('find'), { kind: 'offline' });
});

test('reports a save as unverified if the file has other content afterwards', async (t) => {
  const { ask, put, workspace, alterContents } = startTestAgent(t);
  const { sha256 } = put('a.txt', 'one');
  writeFileSync(join(workspace, 'b'), 'three');
  alterContents();
  const updated = await ask('update', { id: 'a.txt', sha256, text: 'two' });
  assert.deepEqual([updated.kind, updated.id], ['save-unverified', 'a.txt']);
  assert.match(String(updated.message), /^Cloud save completed, but/);
  const { kind, results } = await ask('upload', { workspace, paths: ['b'] });
  assert.equal(kind, 'stopped');
  assert.deepEqual(Object(results)[0].id, 'b');
});

test('gives each sign-in its own scope', () => {
  const { owner, signInAs } = createTestOwner();
  const scope = createAgentScope(owner);
  const scopes = [scope()];
  for (const next of ['mei', null, 'mei']) {
    signInAs(next);
    scopes.push(scope());
  }
  const [first, same, signedOut, again] = scopes;
  assert.ok(first);
  assert.equal(same, first);
  assert.equal(signedOut, undefined);
  assert.ok(again && again !== first);
});

test('the agent edits a copy of a local file, uploads it, and then replaces the file', async (t) => {
  const { ask, put, text, workspace } = startTestAgent(t);
  const local = join(workspace, 'plan.txt');
  writeFileSync(local, 'one');
  const prepared = await ask('prepare_local', { workspace, path: 'plan.txt' });
  const working = String(prepared.workingPath);
  writeFileSync(working, 'two');
  const uploaded = await ask('upload', { workspace, paths: [working] });
  assert.equal(uploaded.kind, 'ok');
  const [{ saveToken, value }] = Object(uploaded.results);
  assert.equal(text(value.id), 'two');

  const write = (localToken: unknown, token = saveToken) =>
    ask('write_local', { workspace, saveToken: token, localToken });
  assert.deepEqual((await write(prepared.localToken, 'another')).kind, 'invalid-save-token');
  const written = await write(prepared.localToken);
  assert.deepEqual([written.kind, written.cloudSaved], ['ok', true]);
  assert.equal(readFileSync(local, 'utf8'), 'two');

  // The user changes the file while the agent works.
  const again = await ask('prepare_local', { workspace, path: local });
  writeFileSync(local, 'mine');
  const { kind, cloudSaved, localOriginalChanged } = await write(again.localToken);
  assert.deepEqual([kind, cloudSaved, localOriginalChanged], ['local-conflict', true, false]);
  assert.equal(readFileSync(local, 'utf8'), 'mine');
  put('plan.txt', 'a colleague’s');
  const moved = await write(again.localToken);
  assert.deepEqual([moved.kind, moved.cloudSaved], ['replace-conflict', true]);
});

test('replaces a cloud file with a local one, and keeps copies of both versions', async (t) => {
  const { ask, put, text, workspace, duringUpload } = startTestAgent(t);
  const { sha256 } = put('plan.txt', 'one');
  const copy = await ask('download', { workspace, id: 'plan.txt' });
  writeFileSync(String(copy.workingPath), 'two');
  const replace = () =>
    ask('replace', { workspace, id: 'plan.txt', sha256, path: copy.workingPath });
  for (const [failure, kind] of [
    ['offline', 'save-unverified'],
    ['quota-exceeded', 'quota-exceeded'],
  ] as const) {
    duringUpload(() => failure);
    const failed = await replace();
    assert.equal(failed.kind, kind);
    assert.equal(readFileSync(String(failed.originalPath), 'utf8'), 'one');
    assert.equal(readFileSync(String(failed.workingPath), 'utf8'), 'two');
  }
  assert.equal((await replace()).kind, 'ok');
  assert.equal(text('plan.txt'), 'two');
  assert.equal((await replace()).kind, 'replace-conflict');
  put('unknown.txt', 'x', { sha256: null });
  const unknown = await ask('download', { workspace, id: 'unknown.txt' });
  assert.equal(unknown.kind, 'version-unavailable');
});

test('a batch continues after the failure of one file, and stops at a failure that concerns all', async (t) => {
  const { ask, put, workspace, uploads, duringUpload } = startTestAgent(t);
  const local = (name: string) => writeFileSync(join(workspace, name), `local ${name}`);
  for (const name of ['a', 'Taken\u0301', 'b', 'large']) local(name);
  truncateSync(join(workspace, 'large'), 100 * 1024 * 1024 + 1);
  put('take\u0144', 'another');
  put('same', 'local b');
  const upload = async (paths: readonly string[], fields: object = {}) => {
    const { kind, results } = await ask('upload', { workspace, paths, ...fields });
    return [kind, ...Object(results).map((result: { readonly kind: string }) => result.kind)];
  };
  const paths = ['a', 'Taken\u0301', 'b', 'large', 'nowhere'];
  assert.deepEqual(await upload(paths), [
    'partial',
    ...['ok', 'name-conflict', 'ok', 'file-too-large', 'read-failed'],
  ]);
  assert.deepEqual(uploads, ['a']);
  assert.deepEqual(await upload(['Taken\u0301'], { nameConflict: 'new' }), ['ok', 'ok']);
  local('c');
  duringUpload(() => 'quota-exceeded');
  assert.deepEqual(await upload(['c', 'a']), ['stopped', 'quota-exceeded', 'not-attempted']);
  assert.deepEqual(await upload(['a'], { parentId: 'same' }), ['stopped', 'parent-not-found']);
  assert.deepEqual(await upload(['tab\there', '', 'c']), [
    'partial',
    ...['invalid-path', 'invalid-path', 'ok'],
  ]);
});

test('a batch lists the files once, and again only for a file that seems to exist', async (t) => {
  const { ask, put, remove, workspace, calls, duringUpload } = startTestAgent(t);
  const names = Array.from({ length: 10 }, (_, index) => `file ${index}`);
  for (const name of names) writeFileSync(join(workspace, name), `content of ${name}`);
  const upload = async (...paths: readonly string[]) => {
    const { results } = await ask('upload', { workspace, paths });
    return Object(results).map(({ kind, copiesRefreshed }: Record<string, unknown>) =>
      [kind, copiesRefreshed].join(' '),
    );
  };
  assert.deepEqual(await upload(...names), Array(10).fill('ok true'));
  assert.deepEqual(calls.splice(0), ['list', 'refresh copies']);

  writeFileSync(join(workspace, 'new'), 'new');
  writeFileSync(join(workspace, 'plan'), 'mine');
  put('plan', 'by a colleague');
  duringUpload(() => {
    remove('plan');
    return undefined;
  });
  assert.deepEqual(await upload('new', 'plan', 'new'), Array(3).fill('ok true'));
  assert.deepEqual(calls, ['list', 'list', 'list', 'refresh copies']);
});
