import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { WORKSPACE_ID } from '../peers/harness/page/protocol.ts';
import { archiveOf, HOSTILE_ARCHIVES, skillMd } from './support/archives.ts';
import { readText, writeFiles } from './support/folder.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('installs, imports and shows skills', async (t) => {
  const app = await startSignedInApp(t);
  const { user, appServer, desktop, directory, home } = app;
  const harnessHome = join(directory, 'harness');

  await t.test('installs complete skills from the market, or keeps the old version', async () => {
    const market = appServer.market.workspace('juniper');
    const offer = (files: Readonly<Record<string, string>>) =>
      market.offer({
        id: 'weekly',
        name: 'weekly-report',
        files: { 'SKILL.md': skillMd(), ...files },
        writesHashInCapitals: true,
      });
    const folder = join(harnessHome, 'plivex-marketplace');
    const record = () => Object(JSON.parse(readText(folder, 'installed.json')).weekly);
    const references = () => readdirSync(join(record().managedDirectory, 'references'));

    offer({ 'references/a.md': 'one', 'references/b.md': 'one' });
    await user.clicks('技能');
    await user.clicks('刷新');
    await user.clicks('安装');
    await user.sees('已安装');
    assert.match(record().contentHash, /^[\da-f]{64}$/);
    assert.deepEqual(references(), ['a.md', 'b.md']);

    offer({ 'references/b.md': 'two' });
    await user.clicks('刷新');
    await user.sees('有新版本');
    appServer.play('skill-altered', 1);
    await user.clicks('更新');
    await user.sees('收到的技能和市场说明的不一样');
    assert.deepEqual(references(), ['a.md', 'b.md']);
    await user.clicks('更新');
    await user.sees('已安装');
    assert.deepEqual(references(), ['b.md']);

    const { id } = market.offer({ name: 'short-lived', files: { 'SKILL.md': skillMd() } });
    await user.clicks('刷新');
    await user.sees('short-lived');
    market.skills.delete(id);
    await user.clicks('安装');
    await user.sees('市场里已经没有这个技能');
    // An installed skill stays until the user removes it.
    market.skills.clear();
    await user.clicks('刷新');
    await user.sees('市场已不再提供');
    await user.clicks('移除');
    await user.sees('市场里还没有技能');
    await eventually(() => readdirSync(join(folder, 'skills')).length === 0);
  });

  await t.test('imports only valid skills from archives', async () => {
    const archive = join(home, 'skill.zip');
    desktop.choose('pick-file', archive);
    const before = readdirSync(harnessHome);
    for (const [what, reason, build] of HOSTILE_ARCHIVES) {
      writeFileSync(archive, await build());
      const result = await user.evaluate('ravkLocalSkills.importZip()');
      assert.equal(Object(result).reason, reason, what);
    }
    assert.deepEqual(readdirSync(harnessHome), before);
    await user.clicks('导入压缩包');
    await user.sees('SKILL.md 的开头没有写清');

    writeFileSync(archive, await archiveOf(['SKILL.md', skillMd('weather')]));
    await user.clicks('导入压缩包');
    await user.clicks('weather');
    await user.sees('# weather');
    await user.clicks('关闭');
    await user.clicks('导入压缩包');
    await user.sees('你已经有同名的技能');
  });

  await t.test('installs the missing skills of an assistant once', async () => {
    const market = appServer.market.workspace('juniper');
    const skills = ['weather', 'old', 'missing'].map(
      (name) => market.offer({ name, files: { 'SKILL.md': skillMd(name) } }).id,
    );
    const oldId = skills[1] ?? '';
    await user.evaluate(`ravkSkillMarket.detail('${oldId}').then(({ value }) =>
      ravkSkillMarket.install('${oldId}', value.item.contentHash))`);
    market.offer({ id: oldId, name: 'old', files: { 'SKILL.md': skillMd('newer') } });

    const { id } = appServer.assistants.workspace('juniper').share({ name: 'Forecast', skills });
    await user.evaluate('ravkConnectors.refresh()');
    await eventually(() => readText(directory, 'workspace-assistants.json').includes(id));
    const ensure = `ravkSkillMarket.ensureWorkspaceSkills('ws:${id}')
      .then(({ value }) => value.skills.map(({ outcome }) => outcome))`;
    const start = appServer.requests.length;
    const outcomes = ['local-override', 'present', 'installed'];
    assert.deepEqual(await user.evaluate(`Promise.all([${ensure}, ${ensure}])`), [
      outcomes,
      outcomes,
    ]);
    const downloads = appServer.requests
      .slice(start)
      .filter(({ path }) => path.includes('/bundles/'));
    assert.equal(downloads.length, 1);
  });

  await t.test('shows the files that the agent reads, even with links to devices', async () => {
    const project = join(directory, 'launch-root');
    writeFiles(project, { '.git': '', 'AGENTS.md': '字'.repeat(87_382) });
    for (let count = 0; count < 5; count += 1) {
      const skill = join(project, '.agents/skills', `skill-${count}`);
      mkdirSync(skill, { recursive: true });
      symlinkSync('/dev/ptmx', join(skill, 'SKILL.md'));
    }
    const view = `ravkCurrentWorkspace.read('${WORKSPACE_ID}').then(({ value }) => [
      value.agents.map(({ text, truncated }) => [text.length, truncated]),
      value.skills.map(({ problems }) => problems[0].code),
    ])`;
    const unreadable = Array.from({ length: 5 }, () => 'unreadable');
    assert.deepEqual(await user.evaluate(view), [[[87_381, true]], unreadable]);
  });

  await t.test('contains bundled skills', () => {
    const folder = app.launch().environment.RAVK_BUNDLED_SKILL_DIR ?? '';
    assert(existsSync(join(folder, 'write-a-skill', 'SKILL.md')));
  });
});
