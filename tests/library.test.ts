import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl } from '../peers/harness/control.ts';
import type { MyFilesListResult, UploadsSnapshot } from '../src/library/records.ts';
import { readText, writeFiles } from './support/folder.ts';
import { SIGNED_IN_TEXT, type SignedInApp, startSignedInApp } from './support/signed-in-app.ts';
import { eventually, until } from './support/until.ts';

test('gives users access to their cloud files, and only to them', async (t) => {
  const app = await startSignedInApp(t);
  const { user, appServer, desktop, directory, home } = app;
  const mine = appServer.files.myFiles('mei');
  const list = async (space = 'ravkMyFiles') =>
    (await user.evaluate(`${space}.list()`)) as MyFilesListResult;

  await t.test('a file is dropped on the page, read there, and saved to a folder', async () => {
    const [source, target] = [join(home, 'plan.txt'), join(home, 'saved.txt')];
    writeFileSync(source, 'One plan for all\n');
    writeFileSync(target, 'Older');
    desktop.choose('pick-save-path', target);
    await user.clicks('文件');
    await user.drops('上传到我的资料', source);
    await user.sees('已上传');
    // Many people double-click a file.
    await user.evaluate(
      `addEventListener('click', ({ target }) => target.click(), { once: true })`,
    );
    await user.clicks('plan.txt');
    await user.sees('One plan for all');
    await user.clicks('关闭');
    await user.clicks('下载');
    await user.sees('已下载');
    assert.equal(readText(home, 'saved.txt'), 'One plan for all\n');
    await user.evaluate(`ravkMyFiles.remove('${mine.files()[0]?.id}')`);

    await user.clicks('新对话');
    await appServer.files.teamSpace('juniper').save('brief.txt', 'By a colleague');
    await user.clicks('文件');
    await user.sees('brief.txt');
  });

  await t.test('without a connection, the page shows the last listing', async () => {
    const folder = mine.addFolder('Papers');
    await mine.save('plan.txt', 'one', folder.id);
    const live = await list();
    assert.ok(live.kind === 'live');
    assert.deepEqual(
      live.listing.nodes.map(({ name }) => name),
      ['Papers', 'plan.txt'],
    );
    appServer.play('listing-cut');
    await app.quit();
    app.start();
    await user.sees(SIGNED_IN_TEXT);
    const offline = await list();
    assert.ok(offline.kind === 'offline');
    assert.deepEqual(offline.listing, live.listing);
    assert.equal((await list('ravkTeamSpace')).kind, 'offline');
    appServer.play('listing-cut', 0);
  });

  await t.test(
    'a folder is removed with everything in it, and a file is never moved by mistake',
    async () => {
      const call = (expression: string) => user.evaluate(`ravkMyFiles.${expression}`);
      const [folder, file] = mine.files();
      assert.ok(folder && file);
      await assert.rejects(call(`move('${file.id}')`), /Parent folder id is required/);
      assert.deepEqual(await call(`rename('${file.id}', 'a/b')`), { kind: 'invalid-name' });
      assert.deepEqual(await call(`remove('..')`), { kind: 'not-found' });
      assert.deepEqual(await call(`remove('${folder.id}')`), { kind: 'ok', value: null });
      assert.deepEqual(mine.files(), []);
    },
  );

  await t.test('a colleague on the same computer finds none of the files', async () => {
    await mine.save('secret.txt', 'For Mei alone');
    await list();
    appServer.play('listing-late', 1);
    const startedAt = Date.now();
    await user.evaluate('void ravkMyFiles.list()');
    await user.clicks('退出登录');
    await user.sees('确定退出登录？');
    await user.clicks('退出登录');
    await user.sees('欢迎使用');
    await eventually(() => !readdirSync(join(directory, 'library')).includes('my-files'));
    await user.clicks('登录');
    await app.approveSignIn('jonas');
    await user.sees('Jonas Berg');
    // The response for Mei has not arrived yet.
    await eventually(() => Date.now() > startedAt + 3500);
    const listing = await list();
    assert.ok(listing.kind === 'live');
    assert.deepEqual(listing.listing.nodes, []);
    const saved = 'library/my-files/offline-list.json';
    await eventually(
      () =>
        existsSync(join(directory, saved)) && /"userId":"jonas"/.test(readText(directory, saved)),
    );
    assert.equal(existsSync(join(directory, 'library/my-files/cache')), false);
    assert.doesNotMatch(readText(directory, saved), /secret/);
  });
});

test('users and their agent work on the same files', async (t) => {
  const app = await startSignedInApp(t);
  const { user, appServer, storage, gateway, desktop, directory, home } = app;
  const mine = appServer.files.myFiles('mei');
  const cache = join(directory, 'library', 'my-files', 'cache');
  const copies = () =>
    readdirSync(cache, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name));
  const list = () => user.evaluate('ravkMyFiles.list().then(({ kind }) => kind)');
  const downloads = () => storage.requests.filter(({ method }) => method === 'GET').length;
  const read = (id: string) =>
    user.evaluate(`ravkMyFiles.read('${id}', 1000).then(({ kind, bytes }) =>
      bytes ? new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes) : kind)`);
  const agent = agentOf(app);

  await t.test('a file is downloaded once for several readers, and only completely', async () => {
    const { id } = await mine.save('plan.txt', 'one plan');
    assert.deepEqual(await Promise.all([read(id), read(id)]), ['one plan', 'one plan']);
    assert.equal(downloads(), 1);
    const [copy = ''] = copies();
    writeFileSync(copy, 'one plot');
    assert.equal(await read(id), 'one plan');
    assert.equal(downloads(), 2);
    storage.play('download-altered', 1);
    assert.equal(await read((await mine.save('other.txt', 'other')).id), 'download-incomplete');

    const draft = await mine.save('draft.txt', 'first');
    await list();
    await mine.save('draft.txt', 'second, from another computer');
    assert.equal(await read(draft.id), 'second, from another computer');

    const target = join(home, 'saved.txt');
    desktop.choose('pick-save-path', target);
    const saves = async ({ id }: { readonly id: string }) => {
      const answer = await user.evaluate(`ravkMyFiles.download('${id}')`);
      assert.deepEqual(answer, { kind: 'ok', name: 'saved.txt' });
      return readText(home, 'saved.txt');
    };
    await mine.save('draft.txt', 'third');
    assert.equal(await saves(draft), 'third');
    assert.equal(await saves(await mine.save('empty.txt', '')), '');
    // In a file manager, this program would look like "invoiceexe.pdf".
    await saves(await mine.save('invoice\u202efdp.exe', ''));
    assert.equal(desktop.calls.at(-1)?.values.at(-1), 'invoice_fdp.exe');
  });

  await t.test(
    'a file that cannot be saved completely does not replace the existing one',
    async (t) => {
      if (process.platform !== 'linux') return t.skip('only Linux limits a process that runs');
      const { id } = await mine.save('large.txt', Buffer.alloc(3_000_000, 'a'));
      const target = join(home, 'mine.txt');
      writeFileSync(target, 'mine');
      desktop.choose('pick-save-path', target);
      const whole = `ravkMyFiles.read('${id}', 3_000_000).then(({ kind }) => kind)`;
      assert.equal(await user.evaluate(whole), 'ok');
      const command = `${process.execPath} ${dirname(import.meta.dirname)} `;
      const running = app.processes().find(({ commandLine }) => commandLine === command);
      const limit = (size: string) =>
        execFileSync('prlimit', ['--pid', String(running?.id), `--fsize=${size}:`]);
      limit('2000000');
      const answer = await user.evaluate(`ravkMyFiles.download('${id}')`);
      limit('unlimited');
      assert.deepEqual(answer, { kind: 'write-failed' });
      assert.equal(readFileSync(target, 'utf8'), 'mine');
      assert.deepEqual(
        readdirSync(home).filter((name) => name.endsWith('.part')),
        [],
      );
    },
  );

  await t.test('incomplete downloads are deleted at the next start', async () => {
    const { id } = await mine.save('slow.txt', Buffer.alloc(100_000, 'a'));
    const parts = () => copies().filter((path) => path.endsWith('.part'));
    storage.play('download-slow', 1);
    await user.evaluate(`void ravkMyFiles.read('${id}', 100_000)`);
    await eventually(() => parts().length === 1);
    await app.quit();
    app.start();
    await user.sees(SIGNED_IN_TEXT);
    await eventually(() => parts().length === 0);
  });

  await t.test('the agent changes only the place that the user names', async () => {
    const { id } = await mine.save('notes.txt', '\ufeffaaa bb');
    const asks = async (question: string, reply: string) => {
      await user.clicks('问点什么，或交代一件事');
      await user.types(question);
      await user.clicks('发送');
      await user.sees(reply);
    };
    await asks('把 notes.txt 里的“aa”改成“b”', '这段文字在文件里不止一处');
    await asks('把 notes.txt 里的“bb”改成“$&”', '改好了');
    assert.equal(await read(id), '\ufeffaaa $&');
  });

  await t.test('the agent replaces a local file, unless the user has changed it', async () => {
    const workspace = join(home, 'project');
    const local = join(workspace, 'plan.txt');
    mkdirSync(workspace);
    writeFileSync(local, 'one');
    chmodSync(local, 0o664);
    const { scope } = await agent('find');
    const act = (action: string, fields: object) => agent(action, { scope, workspace, ...fields });

    const { localToken, workingPath } = await act('prepare_local', { path: 'plan.txt' });
    writeFileSync(workingPath, 'two, by the agent');
    const uploaded = await act('upload', { paths: [workingPath], nameConflict: 'new' });
    assert.equal(uploaded.kind, 'ok', JSON.stringify(uploaded));
    const [{ saveToken, value }] = uploaded.results;
    assert.equal(await read(value.id), 'two, by the agent');
    assert.equal((await act('write_local', { saveToken, localToken })).kind, 'ok');
    assert.equal(readFileSync(local, 'utf8'), 'two, by the agent');
    if (process.platform !== 'win32') assert.equal(statSync(local).mode & 0o777, 0o664);

    const again = await act('prepare_local', { path: local });
    writeFileSync(local, 'three, by the user');
    const refused = await act('write_local', { saveToken, localToken: again.localToken });
    assert.deepEqual([refused.kind, refused.cloudSaved], ['local-conflict', true]);
    assert.equal(readFileSync(local, 'utf8'), 'three, by the user');
  });

  await t.test('the reply of the agent continues while a large file is shown', async () => {
    const size = 60 * 1024 * 1024;
    const { id } = await mine.save('film.mp4', Buffer.alloc(size, 'a'));
    gateway.play('slow');
    const speaking = createHarnessControl(app.launch()).call({
      server: 'GATEWAY_BROKER',
      method: 'POST',
      path: '/v1/messages',
      hangUpAfter: 25,
      body: { stream: true, messages: [{ role: 'user', content: 'Tell me a story.' }] },
    });
    const shown = `ravkMyFiles.read('${id}', ${size}).then(({ bytes }) => bytes.length)`;
    assert.equal(await user.evaluate(shown), size);
    const { chunks } = await speaking;
    gateway.play('slow', 0);
    // The gateway sends five chunks per second.
    const silences = chunks.slice(1).map(({ at }, index) => at - (chunks[index]?.at ?? 0));
    assert.ok(Math.max(...silences) < 2000, silences.join(' '));
  });

  await t.test(
    'only files that the agent has created are deleted, and only while the harness runs',
    async () => {
      const library = join(directory, 'harness');
      const paths = ['outputs/a.txt', 'attachments/b.txt'].map((name) => join(library, name));
      for (const path of paths) {
        mkdirSync(dirname(path), { recursive: true });
        writeFileSync(path, '');
      }
      const [a = '', attachment = ''] = paths;
      const odd = `${library}/attachments/../outputs/a.txt`;
      const trash = async () =>
        Object(await user.evaluate(`ravkLibrary.trash(${JSON.stringify([a, a, attachment, odd])})`))
          .results;
      assert.deepEqual(await trash(), [
        { path: a, ok: true },
        { path: attachment, ok: false, reason: 'not-indexed' },
        { path: odd, ok: false, reason: 'not-indexed' },
      ]);
      const deleted = desktop.calls.filter(({ operation }) => operation === 'trash-path');
      assert.deepEqual(
        deleted.map(({ values }) => values),
        [[a]],
      );
      process.kill(app.launch().processId, 'SIGKILL');
      await user.sees('后台服务意外退出了');
      const unavailable = (path: string) => ({ path, ok: false, reason: 'unavailable' });
      assert.deepEqual(await trash(), [a, attachment, odd].map(unavailable));
    },
  );
});

test('uploads arrive once, or the user sees why not', async (t) => {
  const app = await startSignedInApp(t);
  const { user, appServer, storage, desktop, directory, home } = app;
  const mine = appServer.files.myFiles('mei');
  const team = appServer.files.teamSpace('juniper');
  const namesIn = (space: typeof mine) => space.files().map(({ name }) => name);
  const [report, key] = [join(home, 'report.txt'), join(home, 'id_rsa')];
  writeFiles(home, { 'report.txt': 'draft', id_rsa: 'a private key' });

  /** Returns the uploads, the latest last. */
  const uploadsTo = async (space: 'ravkMyFiles' | 'ravkTeamSpace') =>
    ((await user.evaluate(`${space}.uploads()`)) as UploadsSnapshot).uploads;
  const states = async (space: 'ravkMyFiles' | 'ravkTeamSpace') =>
    (await uploadsTo(space)).map(({ failure, status }) => failure ?? status);
  const ended = (space: 'ravkMyFiles' | 'ravkTeamSpace', ...wanted: readonly string[]) =>
    until(
      `the uploads to be ${wanted}`,
      async () => wanted.join() === (await states(space)).join(),
    );
  let seen = 0;
  /** Returns the upload requests to server and storage since the last call. */
  const steps = () => {
    const all = [...appServer.requests, ...storage.requests]
      .filter(
        ({ method, path }) => method !== 'HEAD' && /uploads|objects|DELETE/.test(method + path),
      )
      .toSorted((one, other) => one.at - other.at);
    const latest = all.slice(seen);
    seen = all.length;
    return latest.map(({ method, path }) => (path.endsWith('/complete') ? 'complete' : method));
  };
  await user.clicks('文件');

  await t.test(
    'a saved file is kept if the response is lost, also when it was replaced',
    async () => {
      desktop.choose('pick-files', report);
      appServer.play('completion-lost', 1);
      await user.clicks('上传到我的资料');
      await user.sees('现在连不上服务器。');
      const [file] = mine.files();
      writeFiles(home, { 'edited.txt': 'final' });
      desktop.choose('pick-file', join(home, 'edited.txt'));
      appServer.play('completion-lost', 1);
      await user.evaluate(`ravkMyFiles.replacePick('${file?.id}', '${file?.sha256}')`);
      await ended('ravkMyFiles', 'offline', 'offline');
      assert.deepEqual(steps(), ['POST', 'PUT', 'complete', 'POST', 'PUT', 'complete']);
      assert.deepEqual(
        mine.files().map(({ name, sha256 }) => [name, sha256]),
        [['report.txt', hash('sha256', 'final')]],
      );
      // The version has only changed because of the lost response.
      await user.evaluate(
        `ravkMyFiles.uploads().then(({ uploads }) => ravkMyFiles.retryUpload(uploads[1].id))`,
      );
      await ended('ravkMyFiles', 'offline', 'skipped');
      steps();
    },
  );

  await t.test('a file that the storage keeps losing is sent three times', async () => {
    appServer.play('upload-incomplete');
    await user.clicks('上传到我的资料');
    await ended('ravkMyFiles', 'offline', 'skipped', 'upload-incomplete');
    appServer.play('upload-incomplete', 0);
    const wanted = 'POST PUT complete PUT complete DELETE POST PUT complete DELETE';
    assert.equal(steps().join(' '), wanted);
    assert.deepEqual(namesIn(mine), ['report.txt']);
  });

  await t.test('the user decides about an existing name, as often as the server asks', async () => {
    const old = await team.save('report.txt', 'by a colleague');
    appServer.play('choice-again', 2);
    await user.clicks('上传到团队空间');
    await user.sees('已有同名文件，要怎么处理？');
    steps();
    await user.clicks('更新原有文件');
    await eventually(() => steps().includes('POST'));
    await ended('ravkTeamSpace', 'awaiting-choice');
    await user.clicks('另存为新文件');
    await ended('ravkTeamSpace', 'done');
    assert.deepEqual(namesIn(team), ['report.txt', 'report (2).txt']);
    assert.deepEqual(team.files()[0], old);
  });

  await t.test(
    'three files are uploaded at once, and the agent does not wait for them',
    async () => {
      const names = ['one.txt', 'two.txt', 'three.txt', 'four.txt'];
      writeFiles(home, Object.fromEntries(names.map((name) => [name, name])));
      desktop.choose('pick-files', ...names.map((name) => join(home, name)));
      storage.play('upload-stalled', 3);
      const sent = () => storage.requests.filter(({ method }) => method === 'PUT').length;
      const before = sent();
      await user.clicks('上传到我的资料');
      await eventually(() => sent() === before + 3);
      const agent = agentOf(app);
      const { scope } = await agent('find', { query: 'report' });
      const created = await agent('create', { scope, name: 'agent.md', text: 'At once' });
      assert.equal(created.kind, 'ok');
      await user.sees('等待上传');
      assert.deepEqual((await states('ravkMyFiles')).slice(3), [
        'uploading',
        'uploading',
        'uploading',
        'queued',
      ]);
    },
  );

  await t.test(
    'the user is told if a colleague replaces the same file at the same moment',
    async () => {
      const { id, sha256 = '' } = await team.save('shared.txt', 'first');
      desktop.choose('pick-file', report);
      storage.play('upload-slow', 1);
      const puts = () => storage.requests.filter(({ method }) => method === 'PUT').length;
      const before = puts();
      await user.evaluate(`ravkTeamSpace.replacePick('${id}', '${sha256}')`);
      await eventually(() => puts() > before);
      const theirs = Buffer.from('by a colleague');
      const { body } = team.beginUpload({
        name: 'shared.txt',
        byteSize: theirs.length,
        sha256: hash('sha256', theirs),
        mimeType: 'text/plain',
        replaceTargetId: id,
        replaceExpectedSha256: sha256,
      });
      await fetch(Object(body).upload.url, { method: 'PUT', body: theirs });
      await team.completeUpload(id);
      const isRunning = async () =>
        /^(uploading|completing)$/.test((await states('ravkTeamSpace')).at(-1) ?? '');
      await until('the end of the upload', async () => !(await isRunning()));
      assert.equal((await states('ravkTeamSpace')).at(-1), 'replace-conflict');
    },
  );

  await t.test('no link among the files of the agent is uploaded', async () => {
    const outputs = join(directory, 'harness', 'outputs');
    mkdirSync(outputs, { recursive: true });
    symlinkSync(key, join(outputs, 'summary.txt'));
    symlinkSync(dirname(key), join(outputs, 'charts'));
    const before = (await states('ravkTeamSpace')).length;
    const files = [join(outputs, 'summary.txt'), join(outputs, 'charts', basename(key))];
    await user.evaluate(`ravkTeamSpace.uploadLocal(${JSON.stringify(files)}, null)`);
    const results = async () => (await states('ravkTeamSpace')).slice(before).join();
    await until('two results', async () => (await results()) === 'not-a-file,not-a-file');
    assert.ok(!namesIn(team).some((name) => ['summary.txt', basename(key)].includes(name)));
  });

  await t.test('a folder waits for the server, but never gets into an existing one', async () => {
    writeFiles(home, { 'plans/monday.txt': 'Swim', 'photos/sea.txt': 'Blue' });
    const before = (await states('ravkTeamSpace')).length;
    const latest = async () => (await states('ravkTeamSpace')).slice(before).join();
    appServer.play('blocked');
    await user.drops('上传到团队空间', join(home, 'plans'));
    await until('the wait', async () => (await latest()) === 'queued');
    appServer.play('blocked', 0);
    await until('the upload', async () => (await latest()) === 'done');

    // The server creates the folder, but the app cannot know whether a colleague did.
    appServer.play('folder-lost', 1);
    writeFiles(home, { 'notes/tuesday.txt': 'Run' });
    await user.drops('上传到团队空间', join(home, 'photos'), join(home, 'notes'));
    await until('both ends', async () => (await latest()) === 'done,name-conflict,done');
    await user.sees('如果那是上传中断时留下的空文件夹');
    assert.ok(!namesIn(team).includes('sea.txt'));
  });

  await t.test('a dropped folder is uploaded without links that lead out of it', async () => {
    const many = Array.from({ length: 1001 }, (_, index) => [`site/${index}.txt`, `${index}`]);
    const tools = { 'site/.git/config': '', 'site/node_modules/a.js': '' };
    writeFiles(home, { ...Object.fromEntries(many), ...tools, 'loose.txt': 'loose' });
    symlinkSync(key, join(home, 'site', 'key'));
    const before = (await uploadsTo('ravkTeamSpace')).length;
    await user.drops('上传到团队空间', join(home, 'site'), join(home, 'loose.txt'));
    const rows = async () => (await uploadsTo('ravkTeamSpace')).slice(before);
    // A thousand files, the one beside the folder, and two failures. All are listed before the upload.
    await until('all rows', async () => (await rows()).length === 1003);
    const rowTexts = (await rows()).map(({ name, failure = 'comes' }) => `${name}: ${failure}`);
    const left = rowTexts.filter((row) => !/^(?:\d+|loose)\.txt: comes$/.test(row));
    assert.deepEqual(left, ['key: not-a-file', 'site: too-many-files']);
    await user.sees('有 2 项隐藏文件或系统文件没有上传。');
    await eventually(() => namesIn(team).includes('0.txt'));
  });
});

/** Sends a request for the user's cloud files, as the agent's tools do. */
function agentOf(app: SignedInApp) {
  return async (action: string, fields: object = {}) => {
    const { chunks } = await createHarnessControl(app.launch()).call({
      server: 'MY_FILES',
      method: 'POST',
      path: '/v1/my-files',
      body: { action, ...fields },
    });
    return JSON.parse(chunks.map(({ text }) => text).join(''));
  };
}
