import assert from 'node:assert/strict';
import { once } from 'node:events';
import { globSync, readFileSync, statSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { WebSocket } from 'ws';
import { FEISHU_APP } from '../peers/feishu/app.ts';
import { startFeishu } from '../peers/feishu/main.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually, until } from './support/until.ts';

test('the agent answers its person’s colleagues in Feishu', async (t) => {
  const feishu = await startFeishu();
  t.after(feishu.stop);
  const { user, appServer, launch, directory, quit, start, log } = await startSignedInApp(t, {
    ...feishu.environment,
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(feishu.browserArguments),
  });

  /** What the bot needs for a request to the app, which by itself goes on to Feishu. */
  function way(target: string, route = 'network/http') {
    const { RAVK_FEISHU_BOT_PORT: port, RAVK_FEISHU_BOT_TOKEN: token } = launch().environment;
    const headers = { authorization: `Bearer ${token}`, 'x-ravk-feishu-target': target };
    return { port, token, headers, url: `http://127.0.0.1:${port}/v1/feishu-bot/${route}` };
  }

  function openSocket() {
    const { port, headers } = way('wss://any.feishu.cn/echo');
    const socket = new WebSocket(`ws://127.0.0.1:${port}`, { headers });
    const heard: unknown[] = [];
    socket.on('message', (data, binary) => heard.push(binary ? data : String(data)));
    socket.on('error', () => {});
    return { socket, heard, isClosed: () => socket.readyState === WebSocket.CLOSED };
  }

  /** Where the browser can be told what to do with the page that holds the sockets, if there is one. */
  async function hiddenPage(): Promise<string | undefined> {
    const [port] = readFileSync(join(directory, 'browser', 'DevToolsActivePort'), 'utf8').split(
      '\n',
    );
    const pages: unknown = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
    return Array.isArray(pages)
      ? pages.find(({ url }) => url === 'about:blank')?.webSocketDebuggerUrl
      : undefined;
  }

  await t.test('what the bot asks of Feishu gets there, without what is the app’s', async () => {
    const { url, headers, token } = way('https://open.feishu.cn/headers');
    const secret = { 'x-ravk-feishu-upstream-authorization': 'Bearer of Feishu' };
    const answer = await fetch(url, { headers: { ...headers, ...secret, 'x-own': 'yes' } });
    const seen = await answer.text();
    assert.deepEqual(
      [answer.headers.get('set-cookie'), answer.headers.get('x-ravk-secret')],
      [null, null],
    );
    const { authorization, host, 'x-own': own } = JSON.parse(seen);
    assert.deepEqual([authorization, host, own], ['Bearer of Feishu', 'open.feishu.cn', 'yes']);
    assert.equal(seen.includes('x-ravk-') || seen.includes(String(token)), false);

    const elsewhere = way('https://open.feishu.cn/moved/302?to=https://example.com/');
    const moved = await fetch(elsewhere.url, elsewhere);
    assert.equal(moved.status, 502);
    assert.equal(feishu.tunnels.includes('example.com:443'), false);
  });

  await t.test('the bot gets copies of the cloud files that its assistant works from', async () => {
    const { id } = await appServer.files.myFiles('mei').save('prices.md', 'Tea: 3');
    const { url, headers } = way('', 'material-sync');
    const items = [{ source: 'my-files', kind: 'file', ref: id }];
    const answer = await fetch(url, {
      method: 'POST',
      headers,
      body: JSON.stringify({ items }),
    });
    const { result } = Object(await answer.json());
    assert.equal(readFileSync(result.entries[0].path, 'utf8'), 'Tea: 3');
  });

  await t.test('a large file is on its way to Feishu while the bot still sends it', async () => {
    const { url, headers } = way('https://open.feishu.cn/files/film');
    const type = { 'content-type': 'application/octet-stream' };
    const upload = request(url, { method: 'PUT', headers: { ...headers, ...type } });
    const piece = Buffer.alloc(10 * 1024 * 1024);
    upload.write(piece);
    await eventually(() => feishu.received('film') === piece.length);
    for (let more = 1; more < 5; more += 1) upload.write(piece);
    upload.end();
    const [answer] = await once(upload, 'response');
    assert.deepEqual(await json(answer), { size: 5 * piece.length });

    const refused = way('https://open.feishu.cn/nothing');
    const early = await fetch(refused.url, {
      method: 'POST',
      headers: { ...refused.headers, ...type },
      body: Buffer.concat([piece, piece, piece]),
    });
    assert.equal(early.status, 404);
  });

  await t.test('sockets of the bot are the browser’s, and go as they have come', async () => {
    const first = openSocket();
    await eventually(() => first.heard.length === 3);
    first.socket.send(Buffer.from([4]));
    first.socket.send('five');
    await eventually(() => first.heard.length === 5);
    const bytes = Buffer.from([1, 2, 3]);
    assert.deepEqual(first.heard, ['one', bytes, 'three', Buffer.from([4]), 'five']);

    const crash = new WebSocket(String(await hiddenPage()));
    const second = openSocket();
    await Promise.all([once(crash, 'open'), once(second.socket, 'open')]);
    crash.send('{"id":1,"method":"Page.crash"}');
    await eventually(() => first.isClosed() && second.isClosed());
    crash.terminate();

    const third = openSocket();
    await eventually(() => third.heard.length === 3);
    third.socket.close();
    await eventually(async () => feishu.sockets === 0 && !(await hiddenPage()));
  });

  await t.test(
    'a colleague writes to the bot and reads its answer, also after a restart',
    async () => {
      const write = (text: string) =>
        fetch(`${feishu.origin}/chat`, { method: 'POST', body: new URLSearchParams({ text }) });
      await user.clicks('设置');
      await user.clicks('App ID');
      await user.types(FEISHU_APP.id);
      await user.clicks('App Secret');
      await user.types(FEISHU_APP.secret);
      await user.clicks('连接机器人');
      await user.sees('机器人已连接');
      await write('12 × 7');
      const answer = await until('the answer', () => feishu.messages[1]);
      assert.match(answer.text, /\b84\b/);
      const outbox = join(directory, 'feishu-bot-audit-outbox.json');
      await eventually(() => statSync(outbox, { throwIfNoEntry: false }) !== undefined);

      // With its socket open.
      await quit();
      const kept = globSync(['*.json', 'harness/**', 'logs/*'], { cwd: directory })
        .map((name) => join(directory, name))
        .filter((path) => statSync(path).isFile());
      assert.ok(kept.some((path) => path.endsWith('feishu-bot-credentials.json')));
      for (const path of kept)
        assert.equal(readFileSync(path).includes(FEISHU_APP.secret), false, path);

      start();
      await eventually(() => feishu.sockets === 1);
      await write('3 + 4');
      const next = await until('the next answer', () => feishu.messages[3]);
      assert.match(next.text, /\b7\b/);
      const audited = () => appServer.imAudit.events.length;
      await eventually(() => audited() === 2);
      assert.equal(appServer.imAudit.events[0]?.speaker_name, feishu.messages[0]?.from);
    },
  );

  await t.test('the bot hears no more of Feishu when its person has signed out', async () => {
    const { headers, url } = way('https://open.feishu.cn/headers');
    await user.clicks('退出登录');
    await user.sees('确定退出登录？');
    const own = openSocket();
    await once(own.socket, 'open');
    await user.clicks('退出登录');
    await eventually(() => own.isClosed() && feishu.sockets === 0);
    assert.equal((await fetch(url, { headers })).status, 403);
    assert.equal(log().includes(FEISHU_APP.secret), false);
  });
});
