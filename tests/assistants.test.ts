import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { findTestUser } from '../peers/common/test-users.ts';
import { readText, writeFiles } from './support/folder.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('shows the assistants of the workspace and copies their materials', async (t) => {
  const app = await startSignedInApp(t);
  const { user, appServer, storage, desktop, directory, home } = app;
  const juniper = appServer.assistants.workspace('juniper');

  await t.test('shows the assistants of the workspace', async () => {
    juniper.share({ name: '报价助手', description: '准备报价单' });
    await user.clicks('助手');
    await user.sees('工作区里还没有助手');
    // Refreshing the connectors also refreshes the assistants.
    await user.evaluate('ravkConnectors.refresh()');
    await user.sees('准备报价单');
  });

  await t.test('adds the folders that the user picks as materials', async () => {
    const folder = join(home, 'prices');
    mkdirSync(folder);
    desktop.choose('pick-folders', folder);
    await user.clicks('名称');
    await user.types('采购助手');
    await user.clicks('说明');
    await user.types('先比较三家供应商。');
    await user.clicks('新建助手');
    await user.clicks('添加文件夹');
    await user.sees(folder);

    desktop.choose('pick-folders', folder);
    const pick = `ravkAssistantMaterials.pick('folder')`;
    const before = await user.evaluate(pick);
    await app.quit();
    app.start();
    await user.sees(SIGNED_IN_TEXT);
    desktop.choose('pick-folders', folder);
    assert.notDeepEqual(await user.evaluate(pick), before);
    await assert.rejects(user.evaluate(`ravkAssistantMaterials.pick('disk')`), /needs a kind/);
  });

  await t.test('keeps copies of cloud files up to date', async () => {
    const team = appServer.files.teamSpace('juniper');
    const folder = team.addFolder('Price lists');
    const names = Array.from({ length: 501 }, (_, number) => `${number}.txt`);
    await Promise.all(names.map((name) => team.save(name, `list ${name}`, folder.id)));
    const item = { source: 'team-space', kind: 'folder', ref: folder.id };
    const sync = async (...items: readonly object[]) => {
      const expression = `ravkAssistantMaterials.sync(${JSON.stringify(items)})`;
      return Object(await user.evaluate(expression)).entries;
    };
    const downloads = () => storage.requests.filter(({ method }) => method === 'GET').length;
    const [copied] = await sync(item);
    assert.deepEqual([copied.state, copied.overLimit, copied.files.length], ['available', 1, 500]);
    assert.equal(readText(copied.path, '0.txt'), 'list 0.txt');
    assert.equal(downloads(), 500);
    assert.deepEqual(await sync(item), [copied]);
    assert.equal(downloads(), 500);
    appServer.play('blocked');
    assert.equal((await sync(item))[0].state, 'stale');
    assert.equal(readText(copied.path, '0.txt'), 'list 0.txt');
    appServer.play('blocked', 0);

    await user.evaluate(`ravkTeamSpace.remove('${folder.id}')`);
    assert.equal(existsSync(copied.path), false);
    const file = await team.save('one.txt', 'one');
    const [one] = await sync({ source: 'team-space', kind: 'file', ref: file.id });
    assert.equal(readFileSync(one.path, 'utf8'), 'one');
    team.remove(file.id);
    assert.deepEqual(await sync(), []);
    assert.equal(existsSync(one.path), false);
    await assert.rejects(sync({ ...item, ref: '' }), /needs a list of cloud materials/);
  });

  await t.test('replaces the list when another user signs in', async () => {
    appServer.play('assistants-silent', 1);
    const start = appServer.requests.length;
    await user.evaluate('void ravkConnectors.refresh()');
    const isRequested = () =>
      appServer.requests.slice(start).some(({ path }) => path.endsWith('/desk/assistants'));
    await eventually(isRequested);
    await user.clicks('退出登录');
    await user.sees('确定退出登录？');
    await user.clicks('退出登录');
    await user.sees('欢迎使用');
    juniper.share({ name: 'For everybody' });
    await user.clicks('登录');
    await app.approveSignIn('jonas');
    await user.sees('Jonas Berg');
    await user.clicks('助手');
    await user.sees('For everybody');
    assert.match(readText(directory, 'workspace-assistants.json'), /"userId":"jonas"/);
  });
});

test('uploads assistants without damage to those of colleagues', async (t) => {
  const app = await startSignedInApp(t);
  const { user, appServer, desktop, directory, home } = app;
  const juniper = appServer.assistants.workspace('juniper');
  const team = appServer.files.teamSpace('juniper');
  const market = appServer.market.workspace('juniper');
  const [mei, jonas] = ['mei', 'jonas'].map(findTestUser);
  const folder = join(home, '资料');
  writeFiles(folder, { 'a.txt': 'of Mei', 'b/c.txt': 'below' });
  writeFiles(join(directory, 'harness', 'skills', 'rules'), {
    'SKILL.md': '---\nname: quote-rules\ndescription: How we quote\n---\n# Rules\n',
  });
  /** Saves an assistant in the same way as the harness's page. */
  const save = async (fields: object): Promise<string> => {
    const request = JSON.stringify({ method: 'POST', body: JSON.stringify(fields) });
    const saved = `fetch('/api/assistants/save', ${request}).then((response) => response.json())`;
    return Object(await user.evaluate(saved)).id;
  };
  const pick = async (path: string, kind: 'file' | 'folder' = 'folder') => {
    desktop.choose(`pick-${kind}s`, path);
    const { picked } = Object(await user.evaluate(`ravkAssistantMaterials.pick('${kind}')`));
    const [{ proof }] = picked;
    return { source: 'local', kind, ref: path, purpose: 'prices', proof };
  };
  const plan = async (id: string) =>
    Object(await user.evaluate(`ravkAssistantUpload.plan('${id}')`)).plan;
  const run = async (id: string, more: object = {}) => {
    const { digest } = await plan(id);
    const request = JSON.stringify({ assistantId: id, digest, ...more });
    return Object(await user.evaluate(`ravkAssistantUpload.run(${request})`));
  };
  /** Returns the write requests since this position in the server's log. */
  const writesSince = (start: number) =>
    appServer.requests
      .slice(start)
      .filter(({ method }) => method !== 'GET')
      .map(({ method, path }) => `${method} ${path.replace(/^.*\/api\/([\w-]+).*$/, '$1')}`);
  /** Lists the files below a folder in Team Space, as "path size". */
  const contents = (id: string, prefix = ''): readonly string[] =>
    team
      .files()
      .filter(({ parentId }) => parentId === id)
      .flatMap((node) =>
        node.kind === 'folder'
          ? contents(node.id, `${prefix}${node.name}/`)
          : [`${prefix}${node.name} ${node.byteSize}`],
      );

  const id = await save({
    name: '报价助手',
    instructions: `见 ${home}/prices`,
    skillNames: ['quote-rules'],
    materials: [await pick(folder)],
  });

  await t.test(
    'uploads an assistant with its skills and materials after a confirmation',
    async () => {
      const start = appServer.requests.length;
      await user.evaluate('location.reload()');
      await user.clicks('助手');
      await user.clicks('上传到工作区');
      await user.sees('技能会发布到市场');
      await user.clicks('上传');
      await user.sees('同事现在可以使用这个助手了');
      await user.clicks('关闭');
      const writes = writesSince(start);
      assert.equal(writes[0], 'POST skills');
      assert.equal(writes.at(-1), 'POST assistants');
      assert.equal(writes.filter((write) => !write.endsWith('team-space')).length, 2);
      const [assistant] = juniper.records.values();
      assert.deepEqual(assistant?.skills, [...market.skills.keys()]);
      const [material] = assistant?.materials ?? [];
      assert.deepEqual(contents(material?.nodeId ?? ''), ['a.txt 6', 'b/c.txt 5']);
    },
  );

  await t.test('later uploads only changes, and only those that the user has seen', async () => {
    const before = await plan(id);
    assert.deepEqual(before.totals, { fileCount: 0, byteSize: 0 });
    const start = appServer.requests.length;
    assert.equal((await run(id)).created, false);
    assert.deepEqual(writesSince(start), ['PUT assistants']);
    assert.ok(
      appServer.requests.findLast(({ method }) => method === 'PUT')?.body.expectedUpdatedAt,
    );

    writeFiles(folder, { 'a.txt': 'of mei' });
    const request = JSON.stringify({ assistantId: id, digest: before.digest });
    const refused = Object(await user.evaluate(`ravkAssistantUpload.run(${request})`));
    assert.deepEqual([refused.stage, refused.reason], ['plan', 'stale']);
    assert.deepEqual(refused.plan.totals, { fileCount: 1, byteSize: 6 });
    assert.deepEqual(writesSince(start), ['PUT assistants']);
    assert.equal((await run(id)).kind, 'ok');
  });

  await t.test('overwrites a colleague’s changes only after a confirmation', async () => {
    const [assistant] = juniper.records.values();
    assert.ok(assistant);
    juniper.save(assistant.id, { instructions: 'Ask Jonas first.' });
    const refused = await run(id);
    assert.deepEqual([refused.stage, refused.reason], ['assistant', 'assistant-changed']);
    assert.deepEqual(refused.conflict.changedFields, ['instructions']);
    // The user has not seen this change in the question.
    juniper.save(assistant.id, { description: 'For large orders' });
    const again = await run(id, { force: true });
    assert.deepEqual(again.conflict.changedFields, ['description', 'instructions']);
    assert.equal((await run(id, { force: true })).kind, 'ok');
    const written = appServer.requests.findLast(({ method }) => method === 'PUT');
    // The server checks the version again, in case a colleague changes it at the last moment.
    assert.equal(written?.body.expectedUpdatedAt, again.conflict.updatedAt);
  });

  await t.test('keeps materials with the same name apart from those of a colleague', async () => {
    const other = join(home, 'other', '资料');
    writeFiles(other, { 'a.txt': 'of another' });
    const theirs = await save({ name: '报价助手', materials: [await pick(other)] });
    // An assistant from another computer, which only the list of the workspace contains.
    const [assistantFolder] = team.files().filter(({ name }) => name === '报价助手');
    const shared = team.addFolder('资料 (2)', assistantFolder?.id);
    await team.save('a.txt', 'of Jonas', shared.id);
    const material = { kind: 'folder' as const, nodeId: shared.id, purpose: '' };
    juniper.share({ name: '报价助手', materials: [material] });
    for (const each of [theirs, id, theirs]) assert.equal((await run(each)).kind, 'ok');
    const folders = [...juniper.records.values()].map(
      ({ materials }) => materials[0]?.nodeId ?? '',
    );
    assert.deepEqual(
      folders.map((node) => contents(node)),
      [['a.txt 6', 'b/c.txt 5'], ['a.txt 8'], ['a.txt 10']],
    );
  });

  await t.test('uploads single files from this computer and both file spaces', async () => {
    const local = join(home, 'list.txt');
    const same = join(home, 'same', 'list.txt');
    writeFiles(home, { 'list.txt': 'one', 'same/list.txt': 'one' });
    desktop.choose('pick-files', local, same);
    const { picked } = Object(await user.evaluate(`ravkAssistantMaterials.pick('file')`));
    const mine = await appServer.files.myFiles('mei').save('mine.txt', 'mine');
    const shared = await team.save('shared.txt', 'shared');
    const file = { kind: 'file', purpose: 'prices' };
    const materials = [
      { ...file, source: 'local', ref: local, proof: picked[0].proof },
      { ...file, source: 'local', ref: same, proof: picked[1].proof },
      { ...file, source: 'my-files', ref: mine.id },
      { ...file, source: 'team-space', ref: shared.id },
    ];
    const several = await save({ name: 'Several', materials });
    const uploaded = async () => {
      assert.equal((await run(several)).kind, 'ok');
      const written = [...juniper.records.values()].find(({ name }) => name === 'Several');
      const ids = written?.materials.map(({ nodeId }) => nodeId) ?? [];
      const nodes = ids.map((node) => team.files().find((found) => found.id === node));
      return { ids, names: nodes.map((node) => `${node?.name} ${node?.byteSize}`) };
    };
    const first = await uploaded();
    assert.deepEqual(first.names, ['list.txt 3', 'list (2).txt 3', 'mine.txt 4', 'shared.txt 6']);
    writeFiles(home, { 'list.txt': 'three' });
    const second = await uploaded();
    assert.deepEqual(second.names, ['list.txt 5', 'list (2).txt 3', 'mine.txt 4', 'shared.txt 6']);
    assert.deepEqual(second.ids, first.ids);
    // The user also picks the file that the upload has created.
    const again = { ...file, source: 'team-space', ref: first.ids[0] };
    await save({ id: several, materials: [...materials, again] });
    assert.deepEqual((await uploaded()).ids, first.ids);
  });

  await t.test('updates a colleague’s assistant by uploading a copy of it', async () => {
    const original = juniper.share({ name: 'Notes' });
    const copy = await save({ name: 'Notes', description: 'Better' });
    const link = JSON.stringify({ copyId: copy, workspaceAssistantId: `ws:${original.id}` });
    const copied = () => user.evaluate(`ravkAssistantUpload.copied(${link})`);
    await user.evaluate('ravkConnectors.refresh()');
    await eventually(async () => Object(await copied()).kind === 'linked');
    const { ids } = Object(await user.evaluate('ravkAssistantUpload.uploaded()'));
    assert.equal(ids.includes(copy), false);

    const { digest } = await plan(copy);
    const request = { assistantId: copy, digest };
    const requests = JSON.stringify([request, request, { ...request, force: true }]);
    const atOnce = `Promise.all(${requests}.map((request) => ravkAssistantUpload.run(request)))`;
    const results = Object.values(Object(await user.evaluate(atOnce)));
    assert.deepEqual(
      results.map((result) => Object(result).reason),
      [undefined, undefined, 'busy'],
    );
    assert.equal(juniper.records.get(original.id)?.description, 'Better');
  });

  await t.test('keeps the materials of two uploads at the same time apart', async () => {
    const twins: string[] = [];
    for (const text of ['one', 'the other']) {
      const materials = join(home, text, 'notes');
      writeFiles(materials, { 'a.txt': text });
      twins.push(await save({ name: 'Twin', materials: [await pick(materials)] }));
    }
    for (const result of await Promise.all(twins.map((twin) => run(twin)))) {
      assert.equal(result.kind, 'ok');
    }
    const written = [...juniper.records.values()].filter(({ name }) => name === 'Twin');
    const held = written.map(({ materials }) => contents(materials[0]?.nodeId ?? ''));
    assert.deepEqual(held.toSorted(), [['a.txt 3'], ['a.txt 9']]);
  });

  const named = (name: string) =>
    [...juniper.records.values()].filter((assistant) => assistant.name === name);

  await t.test('creates no second assistant after a lost response', async () => {
    writeFiles(home, { 'lost.txt': 'one' });
    const material = await pick(join(home, 'lost.txt'), 'file');
    const lost = await save({ name: 'Lost', materials: [material] });
    appServer.play('assistant-write-lost', 1);
    assert.equal((await run(lost)).reason, 'offline');
    // This user has meanwhile uploaded another assistant with the same name.
    assert.equal((await run(await save({ name: 'Lost', description: 'other' }))).kind, 'ok');
    const sent = team.files().length;
    await save({ id: lost, description: 'changed' });
    writeFiles(home, { 'lost.txt': 'three' });
    // The response to the update is lost as well.
    appServer.play('assistant-write-lost', 1);
    assert.equal((await run(lost)).reason, 'offline');
    // The user's own version is no conflict.
    await save({ id: lost, description: 'changed again' });
    assert.equal((await run(lost)).kind, 'ok');
    // There is no second copy of its materials either.
    assert.equal(team.files().length, sent);
    const descriptions = named('Lost').map(({ description }) => description);
    assert.deepEqual(descriptions, ['changed again', 'other']);
  });

  await t.test('finds a lost assistant that an earlier version of the app has sent', async () => {
    const lost = await save({ name: 'Earlier' });
    appServer.play('assistant-write-lost', 1);
    assert.equal((await run(lost)).reason, 'offline');
    const file = 'assistant-upload-links.json';
    const links = JSON.parse(readText(directory, file));
    links.pendingCreates.juniper[lost] = { name: 'Earlier', at: 0 };
    writeFiles(directory, { [file]: JSON.stringify(links) });
    assert.equal((await run(lost)).kind, 'ok');
    assert.equal(named('Earlier').length, 1);
  });

  await t.test('keeps a colleague’s corrections after a lost response', async () => {
    const corrections = { instructions: 'Ask Jonas first.', name: 'Renamed by Jonas' };
    for (const [field, text] of Object.entries(corrections)) {
      const lost = await save({ name: `Corrected ${field}` });
      appServer.play('assistant-write-lost', 1);
      assert.equal((await run(lost)).reason, 'offline');
      const [created] = named(`Corrected ${field}`);
      assert.ok(created);
      juniper.save(created.id, { [field]: text }, jonas);
      const refused = await run(lost);
      assert.equal(refused.reason, 'assistant-changed');
      assert.deepEqual(refused.conflict.changedFields, [field]);
      assert.equal(Object(juniper.records.get(created.id))[field], text);
      // Even if nothing is left of what was sent, no second assistant is created.
      juniper.save(created.id, { name: 'Quite different', instructions: text }, jonas);
      assert.equal((await run(lost)).reason, 'assistant-changed');
      assert.equal((await run(lost, { force: true })).kind, 'ok');
      assert.equal(juniper.records.get(created.id)?.name, `Corrected ${field}`);
    }
  });

  await t.test('never takes another assistant of the user for a lost one', async () => {
    /** Uploads an assistant from the user's second computer. A colleague corrects it. */
    const share = (description: string) => {
      const { id } = juniper.save(randomUUID(), { name: 'Two', description }, mei);
      return juniper.save(id, { instructions: 'Ask Jonas first.' }, jonas);
    };
    const before = share('before');
    const own = await save({ name: 'Two', description: 'own' });
    appServer.play('assistant-write-unavailable', 1);
    assert.equal((await run(own)).reason, 'failed');
    const meanwhile = juniper.save(randomUUID(), { name: 'Two', description: 'later' }, mei);
    assert.equal((await run(own)).created, true);
    const [first, second, created] = named('Two');
    assert.deepEqual([first, second, created?.description], [before, meanwhile, 'own']);
  });

  await t.test('keeps a colleague’s version of a file after a lost response', async () => {
    for (const kind of ['file', 'folder'] as const) {
      const notes = join(home, 'lost', kind);
      writeFiles(notes, { 'a.txt': '' });
      const material = await pick(kind === 'file' ? join(notes, 'a.txt') : notes, kind);
      const assistant = await save({ name: `With a ${kind}`, materials: [material] });
      const fails = async (scenario: Parameters<typeof appServer.play>[0], content: string) => {
        writeFiles(notes, { 'a.txt': content });
        appServer.play(scenario, 1);
        assert.equal((await run(assistant)).kind, 'failed');
      };
      const correct = (content: string) => {
        const file = team.files().findLast(({ name }) => name === 'a.txt');
        return team.save('a.txt', content, file?.parentId);
      };
      const uploadsAgain = async (size: number) => {
        assert.equal((await run(assistant)).kind, 'ok');
        const uploaded = team.files().find(({ name }) => name === `With a ${kind}`);
        // A folder that was created without a response could be a colleague’s.
        const path = kind === 'file' ? 'a.txt' : 'folder (2)/a.txt';
        assert.deepEqual(contents(uploaded?.id ?? ''), [`${path} ${size}`]);
      };

      // The folders of the assistant and of its material are created without a response.
      await fails('folder-lost', 'one');
      if (kind === 'folder') await fails('folder-lost', 'one');
      await fails('completion-lost', 'one');
      await correct('corrected by Jonas');
      await uploadsAgain(18);
      writeFiles(notes, { 'a.txt': 'second' });
      const [, warning] = (await plan(assistant)).items;
      assert.deepEqual([warning.status, warning.overwritten], ['warn', ['a.txt']]);
      // This version has not arrived, so it must be sent again.
      await fails('completion-unavailable', 'second');
      await uploadsAgain(6);
      await fails('completion-lost', 'the third');
      await correct('corrected again by Jonas');
      await uploadsAgain(24);
    }
  });

  await t.test('adds no second copy while the assistants cannot be listed', async () => {
    writeFiles(home, { 'rates.txt': 'one' });
    const assistant = await save({
      name: 'Rates',
      materials: [await pick(join(home, 'rates.txt'), 'file')],
    });
    assert.equal((await run(assistant)).kind, 'ok');
    const copies = () => team.files().filter(({ name }) => name.startsWith('rates')).length;
    writeFiles(home, { 'rates.txt': 'second' });
    appServer.play('assistants-unavailable');
    assert.equal((await run(assistant)).reason, 'offline');
    appServer.play('assistants-unavailable', 0);
    assert.equal(copies(), 1);
    assert.equal((await run(assistant)).kind, 'ok');
    assert.equal(copies(), 1);
  });

  await t.test('rejects an upload without a request', async () => {
    const message = await user.evaluate(
      'ravkAssistantUpload.run().catch(({ message }) => message)',
    );
    assert.match(String(message), /needs the assistant id/);
  });

  await t.test('reports an upload that colleagues cannot see', async () => {
    while (juniper.records.size < 200) juniper.share({ name: 'One of many' });
    const hidden = await run(await save({ name: 'One too many' }));
    assert.deepEqual([hidden.stage, hidden.reason], ['assistant', 'not-listed']);
    for (const [key, { name }] of juniper.records) {
      if (name === 'One of many') juniper.records.delete(key);
    }
  });

  await t.test('publishes skills again that were deleted from the market', async () => {
    writeFiles(join(directory, 'harness', 'skills', 'discounts'), {
      'SKILL.md': '---\nname: discounts\ndescription: Who gets them\n---\n',
    });
    await save({ id, skillNames: ['quote-rules', 'discounts'] });
    assert.equal((await run(id)).kind, 'ok');
    market.skills.clear();
    assert.equal((await run(id)).reason, 'invalid-reference');
    assert.equal((await run(id)).kind, 'ok');
    assert.equal(market.skills.size, 2);
  });
});
