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

test('connects the user to the channels of their team', async (t) => {
  const notificationCenter = await startNotificationCenter();
  t.after(notificationCenter.stop);
  const app = await startSignedInApp(t, notificationCenter.environment);
  const { user, appServer, desktop } = app;
  const team = appServer.cloudSpace.team('juniper');
  const badge = () => [...notificationCenter.badges.values()][0];
  const callPageApi = (call: string) => user.evaluate(`ravkCloudSpace.${call}`);
  const countRequests = (path: string) =>
    appServer.requests.filter((request) => request.path.includes(path)).length;

  await t.test('shows new messages at once and sends the user’s own', async () => {
    team.mention('mei', 'the plan is here');
    await eventually(() => badge() === 1);
    await user.clicks('频道');
    await user.sees('the plan is here');
    await eventually(() => badge() === undefined);
    await user.clicks('给团队发消息');
    await user.types('Who writes the title?');
    await user.presses('Enter');
    await eventually(() => team.messages.at(-1)?.text === 'Who writes the title?');
    // The second message is sent before the server has responded to the first.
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

  await t.test('keeps an unsent message in its channel or thread', async () => {
    const draft = () => user.evaluate(`document.querySelector('[name=message]').value`);
    await user.clicks('回复');
    await user.types('For this thread');
    await user.clicks('返回频道');
    assert.equal(await draft(), '');
    await user.clicks('回复');
    assert.equal(await draft(), 'For this thread');
    await user.clicks('返回频道');
    await user.clicks('给团队发消息');
    await user.types('For launch alone');
    const before = countRequests('/api/messages');
    appServer.play('unavailable');
    await user.evaluate(`{
      document.querySelector('[name=message]').form.requestSubmit();
      const buttons = [...document.querySelectorAll('.channels button')];
      buttons.find(({ textContent }) => textContent === '# lunch').click();
    }`);
    await eventually(() => countRequests('/api/messages') > before);
    appServer.play('unavailable', 0);
    assert.equal(await draft(), '');
    await user.clicks('# launch');
    await eventually(async () => (await draft()) === 'For launch alone');
    await user.clicks('给团队发消息');
    await user.presses('Enter');
    await eventually(() => team.messages.at(-1)?.text === 'For launch alone');
    assert.equal(team.messages.at(-1)?.channelId, 'c1');
  });

  await t.test('sends a message only when its files are uploaded', async () => {
    writeFiles(app.home, { 'minutes.txt': 'One plan' });
    desktop.choose('pick-files', join(app.home, 'minutes.txt'));
    appServer.play('upload-late', 1);
    await user.clicks('给团队发消息');
    await user.types('The minutes');
    const before = countRequests('/attachments');
    await user.clicks('添加附件');
    await eventually(() => countRequests('/attachments') > before);
    await user.clicks('发送');
    await eventually(() => team.messages.at(-1)?.text === 'The minutes');
    assert.equal(team.messages.at(-1)?.attachments[0]?.fileName, 'minutes.txt');
  });

  await t.test('notifies of each new reminder once, and opens its message on a click', async () => {
    await user.clicks('新对话');
    await callPageApi('deactivate()');
    for (let count = 1; count <= 30; count += 1) team.mention('mei', `old ${count}`);
    await callPageApi('activate()');
    await eventually(() => badge() === 30);
    const before = notificationCenter.notifications.length;
    const ids = Array.from({ length: 8 }, (_, index) => team.mention('mei', `new ${index}`).id);
    await eventually(() => notificationCenter.notifications.length === before + 6);
    assert.equal(notificationCenter.notifications.at(-1)?.title, '还有 3 条新提醒');
    notificationCenter.notifications.at(-2)?.click();
    await user.sees('new 7');
    assert.equal(await callPageApi('takePendingNavigation()'), null);
    await eventually(() => badge() === undefined);

    for (let count = 1; count <= 60; count += 1) team.mention('jonas', `later ${count}`);
    await callPageApi(`requestNavigation({ channelId: 'c1', messageId: '${ids[0]}' })`);
    await user.sees('new 0');

    await user.clicks('新对话');
    const shown = notificationCenter.notifications.length;
    team.mention('mei', 'after lunch', { channelId: 'c2' });
    await eventually(() => notificationCenter.notifications.length > shown);
    appServer.play('unavailable');
    notificationCenter.notifications.at(-1)?.click();
    await user.sees('暂时无法读取');
    appServer.play('unavailable', 0);
    team.mention('jonas', 'tomorrow', { channelId: 'c2' });
    await user.sees('after lunch');
    await user.clicks('# launch');
    await user.sees('later 60');
  });

  await t.test('refreshes messages once for several notices', async () => {
    await callPageApi("setFocus({ channelId: 'c1' })");
    const [path, elsewhere] = ['/channels/c1/messages', '/channels/c2/messages'] as const;
    const [before, beforeElsewhere] = [countRequests(path), countRequests(elsewhere)];
    appServer.play('messages-late', 1);
    const notice = (channelId: string) => team.notices.send('channel.messages', { channelId });
    notice('c1');
    notice('c1');
    notice('c2');
    await eventually(() => countRequests(path) === before + 1);
    notice('c1');
    notice('c1');
    const attention = countRequests('/attention');
    // Split inside a character and inside a line break.
    const bytes = Buffer.from(
      ': 你好\r\nevent: read.invalidated\r\ndata: {"scene":"attention"}\r\n\r\n',
    );
    for (const piece of [bytes.subarray(0, 4), bytes.subarray(4, -1), bytes.subarray(-1)]) {
      team.notices.sendRaw(piece);
      await sleep(20);
    }
    await eventually(() => countRequests('/attention') > attention);
    await eventually(() => countRequests(path) === before + 2);
    assert.equal(countRequests(elsewhere), beforeElsewhere);
  });

  await t.test('does not show a reminder again that the user has read', async () => {
    const { id } = team.mention('mei', 'once', { channelId: 'c2' });
    await eventually(() => badge() === 1);
    await user.evaluate(`globalThis.totals = []; ravkCloudSpace.onUpdate(({ kind, attention }) => {
      if (kind === 'attention') totals.push(attention.total);
    });`);
    const before = countRequests('/attention');
    appServer.play('attention-late', 1);
    team.notices.send('attention');
    await eventually(() => countRequests('/attention') === before + 1);
    await callPageApi(`markAttentionRead(['${id}'])`);
    // One update is for the change, one for the refresh that follows the outdated response.
    await eventually(async () => Object(await user.evaluate('totals')).length === 2);
    assert.deepEqual(await user.evaluate('totals'), [0, 0]);
  });

  await t.test('opens safe attachments, and only shows others in their folder', async () => {
    const add = (fileName: string, mimeType = 'text/plain') =>
      team.addFile({ fileName, mimeType, content: Buffer.from(fileName) }).id;
    const opened = () => desktop.calls.at(-1);
    const open = (id: string, name: string) => callPageApi(`openAttachment('${id}', '${name}')`);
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

  await t.test('gives attachments to the agent, and shares the agent’s files', async () => {
    const work = join(app.directory, 'launch-root');
    writeFiles(work, { 'docs/my plan.md': 'a', 'src/b.ts': 'b', '../secret.txt': 'no' });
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
    const result = (await callPageApi(
      `downloadToWorkspace(${JSON.stringify(request)})`,
    )) as LocalHandoffResult;
    assert.ok(result.kind === 'ok');
    assert.deepEqual(
      result.files.map((file) => (file.status === 'ok' ? file.relativePath : file.status)),
      ['来自频道/report.pdf', '来自频道/report (1).pdf', 'expired'],
    );
    assert.equal(readText(work, '来自频道/report (1).pdf'), 'report');

    await user.clicks('新对话');
    await user.clicks('问点什么，或交代一件事');
    await user.types('[a](docs/my%20plan.md) `src/b.ts:12:3` @../secret.txt `link.txt`');
    await user.presses('Enter');
    await user.sees('分享到 #lunch');
    await user.evaluate(`{
      const buttons = [...document.querySelectorAll('button')];
      const share = buttons.findLast(({ textContent }) => textContent === '分享到 #lunch');
      for (const click of [1, 2]) share.click();
    }`);
    await user.sees('已分享到 #lunch');
    const shared = [...team.files.values()].filter(({ fileName }) => fileName === 'b.ts');
    assert.equal(shared.length, 1);
    const shown = await user.text();
    assert.ok(shown.indexOf('docs/my plan.md\n') < shown.indexOf('src/b.ts\n'), shown);
    assert.equal(team.messages.at(-1)?.attachments[0]?.fileName, 'b.ts');
    const session = String(await user.evaluate('location.hash'))
      .split('/')
      .at(-1);
    assert.deepEqual(
      await callPageApi(`uploadSessionFile('c1', '${session}', '${work}/docs/my plan.md')`),
      {
        kind: 'file-unavailable',
      },
    );
  });

  await t.test('starts tasks and adds reactions', async () => {
    const value = async (call: string) => Object(await callPageApi(call)).value;
    const { id } = await value("send({ channelId: 'c1', text: 'Ship it', taskMode: true })");
    const [task] = (await value("tasks('c1')")).tasks;
    assert.deepEqual([task.title, task.rootMessageId], ['Ship it', id]);
    await value(`updateTask('c1', '${task.id}', { laneId: 'lane-done' })`);
    assert.equal((await value("tasks('c1')")).counts.done, 1);
    await value(`react('${id}', 'like')`);
    assert.deepEqual(await value("reactions('c1')"), { [id]: 'like' });
    assert.deepEqual(await value(`react('${id}', 'like')`), { reaction: null });
    assert.equal(await callPageApi('openWeb()'), true);
    assert.deepEqual(desktop.calls.at(-1)?.values, [`${appServer.origin}/s/juniper`]);
  });

  await t.test('returns the reason if the channels cannot be loaded', async () => {
    appServer.play('channels-missing', 1);
    appServer.play('members-lost', 1);
    assert.deepEqual(await callPageApi('overview()'), {
      kind: 'offline',
      organizationName: 'Juniper Works',
    });
    appServer.play('agents-forbidden', 1);
    assert.deepEqual(await callPageApi('overview()'), {
      kind: 'failed',
      organizationName: 'Juniper Works',
    });
  });

  await t.test('shows nothing of a workspace after the user has switched to another', async () => {
    await user.clicks('频道');
    const otherTeam = appServer.cloudSpace.team('birch');
    otherTeam.mention('mei', 'welcome');
    const notified = notificationCenter.notifications.length + 1;
    team.mention('mei', 'too late');
    await eventually(() => badge() === 1 && notificationCenter.notifications.length === notified);
    appServer.play('messages-late', 1);
    const pendingMessages = callPageApi("messages('c1')");
    await sleep(100);
    appServer.play('workspace-moved');
    await user.evaluate('ravkConnectors.refresh()');
    await user.sees('garden');
    await user.sees('welcome');
    assert.deepEqual(await pendingMessages, { kind: 'signed-out' });
    assert.equal(notificationCenter.notifications.length, notified);
  });
});
