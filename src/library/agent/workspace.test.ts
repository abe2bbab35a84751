import assert from 'node:assert/strict';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256Of } from '../../common/sha256.ts';
import { DEFAULT_MAX_FILE_BYTES } from '../limits.ts';
import { MyFilesFileError } from './file-error.ts';
import { localFileName } from './names.ts';
import { createTokenStore } from './token-store.ts';
import { createMyFilesWorkspace } from './workspace.ts';
import { replaceUnchanged } from './write-back.ts';

test('replaces a local file with the edited copy once, and keeps its permissions', async (t) => {
  const { at, files, request } = start(t);
  const path = at('work', 'plan.txt');
  writeFileSync(path, 'one');
  chmodSync(path, 0o664);
  const prepared = await files.prepare('plan.txt', request);
  assert.equal(readFileSync(prepared.originalPath ?? '', 'utf8'), 'one');
  writeFileSync(prepared.workingPath, 'two');
  const result = { path: prepared.workingPath, sha256: sha256Of('two') };
  const save = (token = prepared.localToken, to = request) => files.writeLocal(token, result, to);

  await assert.rejects(save(prepared.localToken, { ...request, scope: 'another' }), {
    kind: 'invalid-local-token',
  });
  const gone = { ...request, checkCurrent: () => assert.fail('gone') };
  await assert.rejects(save(prepared.localToken, gone));
  assert.equal(readFileSync(path, 'utf8'), 'one');
  assert.equal((await save()).sha256, result.sha256);
  assert.equal(readFileSync(path, 'utf8'), 'two');
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o664);
  await assert.rejects(save(), { kind: 'invalid-local-token' });

  const { localToken } = await files.prepare(path, request);
  writeFileSync(path, 'mine');
  await assert.rejects(save(localToken), { kind: 'local-conflict' });
  assert.equal(readFileSync(path, 'utf8'), 'mine');
  const left = readdirSync(at('work')).filter((name) => name.startsWith('.'));
  assert.deepEqual(left, []);
});

test('does not replace a file that the user has made read-only', async (t) => {
  const { at, files, request } = start(t);
  const path = at('work', 'plan.txt');
  writeFileSync(path, 'one');
  const { localToken, workingPath } = await files.prepare(path, request);
  writeFileSync(workingPath, 'two');
  chmodSync(path, 0o444);
  const result = { path: workingPath, sha256: sha256Of('two') };
  await assert.rejects(files.writeLocal(localToken, result, request), {
    kind: 'file-operation-failed',
    details: { stage: 'stage-local-write', code: 'EACCES', reason: 'permission' },
  });
  assert.equal(readFileSync(path, 'utf8'), 'one');
  chmodSync(path, 0o644);
  assert.equal((await files.writeLocal(localToken, result, request)).path, path);
});

test('does not replace a file that only another account may change', async (t) => {
  if (process.geteuid?.() !== 0) return t.skip('only root can create such a file');
  const { at, files, request } = start(t);
  const path = at('work', 'plan.txt');
  writeFileSync(path, 'one');
  for (const folder of [at(), at('work')]) chmodSync(folder, 0o777);
  process.seteuid?.(65_534);
  try {
    const { localToken, workingPath } = await files.prepare(path, request);
    writeFileSync(workingPath, 'two');
    const result = { path: workingPath, sha256: sha256Of('two') };
    await assert.rejects(files.writeLocal(localToken, result, request), {
      details: { stage: 'stage-local-write', code: 'EACCES', reason: 'permission' },
    });
  } finally {
    process.seteuid?.(0);
  }
  assert.equal(readFileSync(path, 'utf8'), 'one');
});

test('does not report a local file as saved if it cannot be read afterwards', async (t) => {
  const { at, request } = start(t);
  const path = at('work', 'plan.txt');
  writeFileSync(path, 'one');
  const read = async () => {
    const text = readFileSync(path, 'utf8');
    if (text === 'two') throw new MyFilesFileError('read-failed', { code: 'EIO' });
    return { path, bytes: Buffer.from(text), sha256: sha256Of(text) };
  };
  const result = { bytes: Buffer.from('two'), sha256: sha256Of('two') };
  const saving = replaceUnchanged({ path, sha256: sha256Of('one') }, result, request, read);
  const details = { stage: 'verify-local', code: 'EIO', path };
  await assert.rejects(saving, { kind: 'local-save-unverified', details });
});

test('gives copies a valid name, and deletes incomplete ones', async (t) => {
  const { at, files, request } = start(t);
  const copied = { working: Buffer.from('one') };
  const { workingPath } = await files.preserve(`${'报'.repeat(120)}.txt`, copied, request);
  assert.match(workingPath, /报\.txt$/);
  assert.equal(readFileSync(workingPath, 'utf8'), 'one');
  const { workingPath: composed } = await files.preserve('e\u0301.txt', copied, request);
  assert.match(composed, /[\\/]\u00e9\.txt$/);

  const before = readdirSync(at('work'));
  const end = new AbortController();
  t.mock.method(end.signal, 'throwIfAborted', () => end.abort());
  await assert.rejects(files.preserve('a.txt', copied, { ...request, signal: end.signal }), {
    details: { stage: 'preserve-copies', code: 'ABORT_ERR' },
  });
  assert.deepEqual(readdirSync(at('work')), before);
});

test('the agent cannot reach protected folders, not even through links', async (t) => {
  const { at, files, request } = start(t);
  const refused = async (operation: Promise<unknown>) => {
    const error: unknown = await operation.catch((thrown: unknown) => thrown);
    assert.ok(error instanceof MyFilesFileError);
    const { code, reason } = error.details;
    return [error.kind, code ?? reason].filter(Boolean).join(' ');
  };
  writeFileSync(at('library', 'team-space', 'secret'), 'secret');
  writeFileSync(at('work', 'file'), '');
  writeFileSync(at('work', 'large'), '');
  truncateSync(at('work', 'large'), DEFAULT_MAX_FILE_BYTES + 1);
  symlinkSync(at('library', 'team-space', 'secret'), at('work', 'link'));
  symlinkSync(at('work'), at('short'));

  assert.equal(await files.checkedWorkspace(at('short')), at('work'));
  for (const [workspace, expected] of [
    ['work', 'no-workspace'],
    [at('work', 'file'), 'no-workspace'],
    [at('nowhere'), 'file-operation-failed ENOENT'],
    [at('library'), 'protected-path'],
  ] as const) {
    assert.equal(await refused(files.checkedWorkspace(workspace)), expected);
  }
  for (const [path, expected] of [
    ['link', 'protected-path'],
    ['nowhere', 'read-failed ENOENT'],
    ['a\nb', 'invalid-path'],
    [at('work'), 'not-a-file'],
    ['large', 'file-too-large too-large'],
  ] as const) {
    assert.equal(await refused(files.read(path, request)), expected);
  }
  // A file in the library may be read, but not replaced.
  writeFileSync(at('library', 'list'), 'one');
  const { localToken, ...copy } = await files.prepare(at('library', 'list'), request);
  const result = { path: copy.workingPath, sha256: copy.sha256 };
  assert.equal(await refused(files.writeLocal(localToken, result, request)), 'protected-path');

  t.mock.property(process, 'platform', 'win32');
  for (const name of ['aux.txt', 'a:b', 'a.', 'Com1', 'a/b', '..', '']) {
    assert.throws(() => localFileName(name), { kind: 'invalid-name' }, name);
  }
  assert.equal(localFileName('auxiliary.txt'), 'auxiliary.txt');
});

test('keeps a limited number of tokens, for one sign-in and one workspace', () => {
  const tokens = createTokenStore();
  const desk = { scope: 'mei', workspace: '/work' };
  const [first = '', second] = Array.from({ length: 257 }, () => tokens.add(desk));
  assert.equal(tokens.find(first, desk), undefined);
  assert.equal(tokens.find(second, desk), desk);
  assert.equal(tokens.find(second, { ...desk, workspace: '/elsewhere' }), undefined);
  tokens.add({ ...desk, scope: 'jonas' });
  assert.equal(tokens.find(second, desk), undefined);
});

/** Creates the folders "library", which is protected, and "work", the agent's workspace. */
function start(t: TestContext) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-workspace-')));
  t.after(() => rmSync(folder, { recursive: true }));
  const at = (...names: readonly string[]) => join(folder, ...names);
  mkdirSync(at('work'));
  mkdirSync(at('library', 'team-space'), { recursive: true });
  const files = createMyFilesWorkspace({
    readOnlyRoots: [at('library', 'team-space')],
    protectedWriteRoots: [at('library')],
  });
  const { signal } = new AbortController();
  const request = { scope: 'mei', workspace: at('work'), signal, checkCurrent() {} };
  return { at, files, request };
}
