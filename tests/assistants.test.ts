import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readText } from './support/folder.ts';
import { eventually } from './support/until.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('people see what colleagues have taught their agents, and teach theirs', async (t) => {
  const app = await startWork(t);
  const { person, appServer, storage, desktop, directory, home } = app;
  const juniper = appServer.assistants.workspace('juniper');

  await t.test('the workspace’s assistants are at hand', async () => {
    juniper.share({ name: '报价助手', description: '准备报价单' });
    await person.clicks('助手');
    await person.sees('工作区里还没有助手');
    // The connectors' refresh reads them anew, too.
    await person.evaluate('ravkConnectors.refresh()');
    await person.sees('准备报价单');
  });

  await t.test('an assistant works from the paths that its person has picked', async () => {
    const folder = join(home, 'prices');
    mkdirSync(folder);
    desktop.choose('pick-folders', folder);
    await person.clicks('名称');
    await person.types('采购助手');
    await person.clicks('说明');
    await person.types('先比较三家供应商。');
    await person.clicks('新建助手');
    await person.clicks('添加文件夹');
    await person.sees(folder);

    desktop.choose('pick-folders', folder);
    const pick = `ravkAssistantMaterials.pick('folder')`;
    const before = await person.evaluate(pick);
    await app.quit();
    app.start();
    await person.sees(AT_WORK);
    desktop.choose('pick-folders', folder);
    assert.notDeepEqual(await person.evaluate(pick), before);
    await assert.rejects(person.evaluate(`ravkAssistantMaterials.pick('disk')`), /needs a kind/);
  });

  await t.test('copies of cloud files follow what there is in the cloud', async () => {
    const team = appServer.files.teamSpace('juniper');
    const folder = team.addFolder('Price lists');
    const names = Array.from({ length: 501 }, (_, number) => `${number}.txt`);
    await Promise.all(names.map((name) => team.save(name, `list ${name}`, folder.id)));
    const item = { source: 'team-space', kind: 'folder', ref: folder.id };
    const sync = async (...items: readonly object[]) => {
      const words = `ravkAssistantMaterials.sync(${JSON.stringify(items)})`;
      return Object(await person.evaluate(words)).entries;
    };
    const downloads = () => storage.requests.filter(({ method }) => method === 'GET').length;
    const [copied] = await sync(item);
    assert.deepEqual([copied.state, copied.overLimit, copied.files.length], ['available', 1, 500]);
    assert.equal(readText(copied.path, '0.txt'), 'list 0.txt');
    assert.equal(downloads(), 500);
    assert.deepEqual(await sync(item), [copied]);
    assert.equal(downloads(), 500);

    await person.evaluate(`ravkTeamSpace.remove('${folder.id}')`);
    assert.equal(existsSync(copied.path), false);
    const file = await team.save('one.txt', 'one');
    const [one] = await sync({ source: 'team-space', kind: 'file', ref: file.id });
    assert.equal(readFileSync(one.path, 'utf8'), 'one');
    team.remove(file.id);
    assert.deepEqual(await sync(), []);
    assert.equal(existsSync(one.path), false);
    await assert.rejects(sync({ ...item, ref: '' }), /needs a list of cloud materials/);
  });

  await t.test(
    'whoever signs out leaves no trace of them, and the next has their own',
    async () => {
      appServer.play('assistants-silent', 1);
      const asked = appServer.requests.length;
      await person.evaluate('void ravkConnectors.refresh()');
      const isAsked = () =>
        appServer.requests.slice(asked).some(({ path }) => path.endsWith('/desk/assistants'));
      await eventually(isAsked);
      await person.clicks('退出登录');
      await person.sees('确定退出登录？');
      await person.clicks('退出登录');
      await person.sees('欢迎使用');
      juniper.share({ name: 'For everybody' });
      await person.clicks('登录');
      await app.approveSignIn('jonas');
      await person.sees('Jonas Berg');
      await person.clicks('助手');
      await person.sees('For everybody');
      assert.match(readText(directory, 'workspace-assistants.json'), /"userId":"jonas"/);
    },
  );
});
