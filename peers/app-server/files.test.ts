import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { issueAccessToken } from '../common/access-token.ts';
import { findTestUser } from '../common/test-users.ts';
import { startObjectStorage } from '../object-storage/main.ts';
import { startAppServer } from './main.ts';

test('uploads and downloads a file, and replaces it only if the client knows its current version', async (t) => {
  const { server, storage, ask, upload } = await start(t);
  const first = await upload({ name: 'plan.txt' }, 'one');
  assert.deepEqual([first.name, first.status], ['plan.txt', 'active']);
  const { url } = await ask('GET', `${first.id}/download`);
  assert.equal(await (await fetch(url)).text(), 'one');

  assert.equal((await upload({ name: 'plan.txt' }, 'one')).error, 'duplicate_file');
  assert.equal((await upload({ name: 'Plan.txt' }, 'two')).name, 'Plan (2).txt');
  const asked = await upload({ name: 'plan.txt', nameConflictPolicy: 'ask' }, 'two');
  assert.equal(asked.candidates[0].id, first.id);
  const replace = { replaceTargetId: first.id, replaceExpectedSha256: first.sha256 };
  assert.equal((await upload(replace, 'two')).id, first.id);
  assert.equal((await upload(replace, 'three')).error, 'replace_conflict');

  storage.play('upload-expired', 1);
  assert.equal((await upload({ name: 'lost.txt' }, 'lost')).error, 'upload_incomplete');
  server.files.addressesLast(-1);
  const { url: late } = await ask('GET', `${first.id}/download`);
  assert.equal((await fetch(late)).status, 403);
  assert.deepEqual(
    server.files
      .myFiles('mei')
      .files()
      .map(({ name }) => name),
    ['plan.txt', 'Plan (2).txt'],
  );
});

test('deletes a folder with its content, and never moves it into itself', async (t) => {
  const { server, ask } = await start(t);
  const files = server.files.myFiles('mei');
  const outer = files.addFolder('outer');
  const inner = files.addFolder('inner', outer.id);
  await files.save('deep.txt', 'deep', inner.id);
  const moved = await ask('PATCH', outer.id, { parentId: inner.id });
  assert.equal(moved.error, 'invalid_move');
  await ask('DELETE', outer.id);
  assert.deepEqual(files.files(), []);
});

async function start(t: TestContext) {
  const storage = await startObjectStorage();
  const server = await startAppServer({ storageOrigin: storage.origin });
  t.after(() => Promise.all([storage.stop(), server.stop()]));
  const mei = findTestUser('mei');
  assert.ok(mei);
  const headers = {
    authorization: `Bearer ${issueAccessToken(mei, 60)}`,
    'content-type': 'application/json',
  };

  async function ask(method: string, path: string, fields?: object) {
    const address = `${server.origin}/s/juniper/api/my-files/${path}`;
    const body = JSON.stringify(fields) ?? null;
    return Object(await (await fetch(address, { method, headers, body })).json().catch(() => {}));
  }
  /** Returns the uploaded file, or the server's error. */
  async function upload(fields: object, content: string) {
    const sha256 = createHash('sha256').update(content).digest('hex');
    const about = { parentId: null, byteSize: content.length, mimeType: 'text/plain', sha256 };
    const begun = await ask('POST', 'uploads', { ...about, ...fields });
    if (begun.error) return begun;
    await fetch(begun.upload.url, { ...begun.upload, body: content });
    const completed = await ask('POST', `uploads/${begun.file.id}/complete`);
    return completed.file ?? completed;
  }
  return { server, storage, ask, upload };
}
