import assert from 'node:assert/strict';
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { MyFilesListResult } from '../src/library/records.ts';
import { readText } from './support/folder.ts';
import { eventually } from './support/until.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('people have their cloud files at hand, and keep them to themselves', async (t) => {
  const app = await startWork(t);
  const { person, appServer, desktop, directory, home } = app;
  const mine = appServer.files.myFiles('mei');
  const list = async (space = 'ravkMyFiles') =>
    (await person.evaluate(`${space}.list()`)) as MyFilesListResult;

  await t.test('dropped on the page, read there, and saved where they say', async () => {
    const [source, target] = [join(home, 'plan.txt'), join(home, 'saved.txt')];
    writeFileSync(source, 'One plan for all\n');
    writeFileSync(target, 'Older');
    desktop.choose('pick-save-path', target);
    await person.clicks('文件');
    await person.drops('上传到我的资料', source);
    await person.sees('已上传');
    await person.clicks('plan.txt');
    await person.sees('One plan for all');
    await person.clicks('关闭');
    await person.clicks('保存');
    await person.sees('已保存');
    assert.equal(readText(home, 'saved.txt'), 'One plan for all\n');
    await person.evaluate(`ravkMyFiles.remove('${mine.files()[0]?.id}')`);
  });

  await t.test('as they were seen last, when the server is out of reach', async () => {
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
    await person.sees(AT_WORK);
    const offline = await list();
    assert.ok(offline.kind === 'offline');
    assert.deepEqual(offline.listing, live.listing);
    assert.equal((await list('ravkTeamSpace')).kind, 'offline');
    appServer.play('listing-cut', 0);
  });

  await t.test(
    'a folder goes with all that is in it, and a file to no place by mistake',
    async () => {
      const call = (words: string) => person.evaluate(`ravkMyFiles.${words}`);
      const [folder, file] = mine.files();
      assert.ok(folder && file);
      await assert.rejects(call(`move('${file.id}')`), /Parent folder id is required/);
      assert.deepEqual(await call(`rename('${file.id}', 'a/b')`), { kind: 'invalid-name' });
      assert.deepEqual(await call(`remove('..')`), { kind: 'not-found' });
      assert.deepEqual(await call(`remove('${folder.id}')`), { kind: 'ok', value: null });
      assert.deepEqual(mine.files(), []);
    },
  );

  await t.test('and a colleague on the same computer finds nothing of them', async () => {
    await mine.save('secret.txt', 'For Mei alone');
    await list();
    appServer.play('listing-late', 1);
    const asked = Date.now();
    await person.evaluate('void ravkMyFiles.list()');
    await person.clicks('退出登录');
    await person.sees('确定退出登录？');
    await person.clicks('退出登录');
    await person.sees('欢迎使用');
    await eventually(() => !readdirSync(join(directory, 'library')).includes('my-files'));
    await person.clicks('登录');
    await app.approveSignIn('jonas');
    await person.sees('Jonas Berg');
    // Mei's own listing is still on its way.
    await eventually(() => Date.now() > asked + 3500);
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
