import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readText } from './support/folder.ts';
import { eventually } from './support/until.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('people see what colleagues have taught their agents, and teach theirs', async (t) => {
  const app = await startWork(t);
  const { person, appServer, desktop, directory, home } = app;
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
