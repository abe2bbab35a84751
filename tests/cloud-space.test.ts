import assert from 'node:assert/strict';
import { readdirSync, symlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startNotificationCenter } from '../peers/desktop-tools/notification-center.ts';
import { WORKSPACE_ID } from '../peers/harness/page/protocol.ts';
import type { LocalHandoffResult } from '../src/cloud-space/records.ts';
import { readText, writeFiles } from './support/folder.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('people work with their team in its channels', async (t) => {
  const centre = await startNotificationCenter();
  t.after(centre.stop);
  const app = await startSignedInApp(t, centre.environment);
  const { user, appServer, desktop } = app;
  const team = appServer.cloudSpace.team('juniper');
  const badge = () => [...centre.badges.values()][0];
  const ask = (call: string) => user.evaluate(`ravkCloudSpace.${call}`);
  const asked = (path: string) =>
    appServer.requests.filter((request) => request.path.includes(path)).length;

  await t.test('where they read, write and are answered at once', async () => {
    team.mention('mei', 'the plan is here');
    await eventually(() => badge() === 1);
    await user.clicks('频道');
    await user.sees('the plan is here');
    await eventually(() => badge() === undefined);
    await user.clicks('写给团队');
    await user.types('Who writes the title?');
    await user.presses('Enter');
    await eventually(() => team.messages.at(-1)?.text === 'Who writes the title?');
    // Faster than the server answers.
    await user.evaluate(`for (const text of ['And', 'by when?']) {
      const { form } = Object.assign(document.querySelector('[name=message]'), { value: text });
      form.requestSubmit();
    }`);
    await eventually(() => team.messages.at(-1)?.text === 'by when?');
    assert.equal(team.messages.at(-2)?.text, 'And');
    team.mention('mei', 'you do');
    await user.sees('you do');
    await eventually(() => team.unreadOf('mei').size === 0);
  });

  await t.test('and nothing that is meant for one channel goes to another', async () => {
    const written = () => user.evaluate(`document.querySelector('[name=message]').value`);
    await user.clicks('写给团队');
    await user.types('For launch alone');
    const before = asked('/api/messages');
    appServer.play('unavailable');
    await user.evaluate(`{
      document.querySelector('[name=message]').form.requestSubmit();
      const buttons = [...document.querySelectorAll('.channels button')];
      buttons.find(({ textContent }) => textContent === '# lunch').click();
    }`);
    await eventually(() => asked('/api/messages') > before);
    appServer.play('unavailable', 0);
    assert.equal(await written(), '');
    await user.clicks('# launch');
    await eventually(async () => (await written()) === 'For launch alone');
    await user.clicks('写给团队');
    await user.presses('Enter');
    await eventually(() => team.messages.at(-1)?.text === 'For launch alone');
    assert.equal(team.messages.at(-1)?.channelId, 'c1');
  });

  await t.test('hear of what is new, each once, and a click leads them there', async () => {
    await user.clicks('新对话');
    await ask('deactivate()');
    for (let count = 1; count <= 30; count += 1) team.mention('mei', `old ${count}`);
    await ask('activate()');
    await eventually(() => badge() === 30);
    const before = centre.notifications.length;
    const ids = Array.from({ length: 8 }, (_, index) => team.mention('mei', `new ${index}`).id);
    await eventually(() => centre.notifications.length === before + 6);
    assert.equal(centre.notifications.at(-1)?.title, '还有 3 条新提醒');
    centre.notifications.at(-2)?.click();
    await user.sees('new 7');
    assert.equal(await ask('takePendingNavigation()'), null);
    await eventually(() => badge() === undefined);

    for (let count = 1; count <= 60; count += 1) team.mention('jonas', `later ${count}`);
    await ask(`requestNavigation({ channelId: 'c1', messageId: '${ids[0]}' })`);
    await user.sees('new 0');
  });

  await t.test('and are told of nothing twice', async () => {
    await ask("setFocus({ channelId: 'c1' })");
    const [path, elsewhere] = ['/channels/c1/messages', '/channels/c2/messages'] as const;
    const [before, beforeElsewhere] = [asked(path), asked(elsewhere)];
    appServer.play('messages-late', 1);
    const notice = (channelId: string) => team.notices.send('channel.messages', { channelId });
    notice('c1');
    notice('c1');
    notice('c2');
    await eventually(() => asked(path) === before + 1);
    notice('c1');
    notice('c1');
    const attention = asked('/attention');
    // Cut inside a character, and inside a line's end.
    const bytes = Buffer.from(
      ': 你好\r\nevent: read.invalidated\r\ndata: {"scene":"attention"}\r\n\r\n',
    );
    for (const piece of [bytes.subarray(0, 4), bytes.subarray(4, -1), bytes.subarray(-1)]) {
      team.notices.sendRaw(piece);
      await sleep(20);
    }
    await eventually(() => asked('/attention') > attention);
    await eventually(() => asked(path) === before + 2);
    assert.equal(asked(elsewhere), beforeElsewhere);
  });

  await t.test('see no reminder again that they have read', async () => {
    const { id } = team.mention('mei', 'once', { channelId: 'c2' });
    await eventually(() => badge() === 1);
    await user.evaluate(`globalThis.totals = []; ravkCloudSpace.onUpdate(({ kind, attention }) => {
      if (kind === 'attention') totals.push(attention.total);
    });`);
    const before = asked('/attention');
    appServer.play('attention-late', 1);
    team.notices.send('attention');
    await eventually(() => asked('/attention') === before + 1);
    await ask(`markAttentionRead(['${id}'])`);
    // By the mark, and by one more look after the old answer.
    await eventually(async () => Object(await user.evaluate('totals')).length === 2);
    assert.deepEqual(await user.evaluate('totals'), [0, 0]);
  });

  await t.test('open its files, safely, and nothing of theirs stays behind', async () => {
    const add = (fileName: string, mimeType = 'text/plain') =>
      team.addFile({ fileName, mimeType, content: Buffer.from(fileName) }).id;
    const opened = () => desktop.calls.at(-1);
    const open = (id: string, name: string) => ask(`openAttachment('${id}', '${name}')`);
    const first = add('plan.txt');
    assert.deepEqual(await open(first, '../CON.txt'), { kind: 'ok', value: { action: 'opened' } });
    const { operation, values: [path = ''] = [] } = opened() ?? {};
    assert.equal(operation, 'open-path');
    assert.equal(basename(path), '_CON.txt');
    assert.equal(readText(dirname(path), '_CON.txt'), 'plan.txt');

    const drawing = add('logo.svg', 'image/svg+xml');
    assert.deepEqual(await open(drawing, 'logo.svg'), {
      kind: 'ok',
      value: { action: 'revealed' },
    });
    assert.equal(opened()?.operation, 'reveal-path');
    desktop.fail('reveal-path', 'No file manager');
    assert.deepEqual(await open(drawing, 'logo.svg'), { kind: 'failed' });
    appServer.play('attachment-endless', 1);
    assert.deepEqual(await open(add('film.mp4'), 'film.mp4'), { kind: 'failed' });
    assert.deepEqual(readdirSync(dirname(path)).toSorted(), ['_CON.txt', 'logo.svg']);
  });

  await t.test('give them to their agent, and share what it has made', async () => {
    const work = join(app.directory, 'launch-root');
    writeFiles(work, { 'docs/a.md': 'a', 'src/b.ts': 'b', '../secret.txt': 'no' });
    symlinkSync(join(app.directory, 'secret.txt'), join(work, 'link.txt'));
    const report = { mimeType: 'application/pdf', content: Buffer.from('report') };
    const files = [1, 2].map(() => team.addFile({ fileName: 'report.pdf', ...report }));
    team.mention('mei', 'the reports', {
      channelId: 'c2',
      attachmentIds: files.map(({ id }) => id),
    });
    await user.clicks('频道');
    await user.clicks('# lunch 1');
    await user.sees('the reports');
    const request = {
      workspaceId: WORKSPACE_ID,
      attachments: [...files, { id: 'gone', fileName: 'old.pdf' }],
    };
    const answer = (await ask(
      `downloadToWorkspace(${JSON.stringify(request)})`,
    )) as LocalHandoffResult;
    assert.ok(answer.kind === 'ok');
    assert.deepEqual(
      answer.files.map((file) => (file.status === 'ok' ? file.relativePath : file.status)),
      ['来自频道/report.pdf', '来自频道/report (1).pdf', 'expired'],
    );
    assert.equal(readText(work, '来自频道/report (1).pdf'), 'report');

    await user.clicks('新对话');
    await user.clicks('问点什么，或交代一件事');
    await user.types('[a](docs/a.md) `src/b.ts:12:3` @../secret.txt `link.txt`');
    await user.presses('Enter');
    await user.sees('分享到频道');
    await user.evaluate(`{
      const buttons = [...document.querySelectorAll('button')];
      const share = buttons.findLast(({ textContent }) => textContent === '分享到频道');
      for (const click of [1, 2]) share.click();
    }`);
    await user.sees('已分享到 #lunch');
    const shared = [...team.files.values()].filter(({ fileName }) => fileName === 'b.ts');
    assert.equal(shared.length, 1);
    const shown = await user.text();
    assert.ok(shown.indexOf('docs/a.md\n') < shown.indexOf('src/b.ts\n'), shown);
    assert.equal(team.messages.at(-1)?.attachments[0]?.fileName, 'b.ts');
    const session = String(await user.evaluate('location.hash'))
      .split('/')
      .at(-1);
    assert.deepEqual(await ask(`uploadSessionFile('c1', '${session}', '${work}/docs/a.md')`), {
      kind: 'file-unavailable',
    });
  });

  await t.test('begin tasks, and say what they like', async () => {
    const value = async (call: string) => Object(await ask(call)).value;
    const { id } = await value("send({ channelId: 'c1', text: 'Ship it', taskMode: true })");
    const [task] = (await value("tasks('c1')")).tasks;
    assert.deepEqual([task.title, task.rootMessageId], ['Ship it', id]);
    await value(`updateTask('c1', '${task.id}', { laneId: 'lane-done' })`);
    assert.equal((await value("tasks('c1')")).counts.done, 1);
    await value(`react('${id}', 'like')`);
    assert.deepEqual(await value("reactions('c1')"), { [id]: 'like' });
    assert.deepEqual(await value(`react('${id}', 'like')`), { reaction: null });
    assert.equal(await ask('openWeb()'), true);
    assert.deepEqual(desktop.calls.at(-1)?.values, [`${appServer.origin}/s/juniper`]);
  });

  await t.test('learn why there is nothing to see', async () => {
    appServer.play('channels-missing', 1);
    appServer.play('members-lost', 1);
    assert.deepEqual(await ask('overview()'), {
      kind: 'offline',
      organizationName: 'Juniper Works',
    });
    appServer.play('agents-forbidden', 1);
    assert.deepEqual(await ask('overview()'), {
      kind: 'failed',
      organizationName: 'Juniper Works',
    });
  });

  await t.test('and see nothing of it in another workspace', async () => {
    await user.clicks('频道');
    const next = appServer.cloudSpace.team('birch');
    next.mention('mei', 'welcome');
    const notified = centre.notifications.length + 1;
    team.mention('mei', 'too late');
    await eventually(() => badge() === 1 && centre.notifications.length === notified);
    appServer.play('messages-late', 1);
    const hanging = ask("messages('c1')");
    await sleep(100);
    appServer.play('workspace-moved');
    await user.evaluate('ravkConnectors.refresh()');
    await user.sees('garden');
    await user.sees('welcome');
    assert.deepEqual(await hanging, { kind: 'signed-out' });
    assert.equal(centre.notifications.length, notified);
  });
});
