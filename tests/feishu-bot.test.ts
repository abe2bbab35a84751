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
import { createHarnessControl } from '../peers/harness/control.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually, until } from './support/until.ts';

test('connects the agent to the user’s colleagues in Feishu', async (t) => {
  const feishu = await startFeishu();
  t.after(feishu.stop);
  const app = await startSignedInApp(t, {
    ...feishu.environment,
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(feishu.browserArguments),
  });
  const { user, appServer, launch, directory, quit, start, log } = app;

  /** Returns what the bot needs for a request to the app, by default one to Feishu. */
  function accessFor(target: string, route = 'network/http') {
    const { RAVK_FEISHU_BOT_PORT: port, RAVK_FEISHU_BOT_TOKEN: token } = launch().environment;
    const headers = { authorization: `Bearer ${token}`, 'x-ravk-feishu-target': target };
    return { port, token, headers, url: `http://127.0.0.1:${port}/v1/feishu-bot/${route}` };
  }

  function openSocket() {
    const { port, headers } = accessFor('wss://any.feishu.cn/echo');
    const socket = new WebSocket(`ws://127.0.0.1:${port}`, { headers });
    const received: unknown[] = [];
    socket.on('message', (data, binary) => received.push(binary ? data : String(data)));
    socket.on('error', () => {});
    return { socket, received, isClosed: () => socket.readyState === WebSocket.CLOSED };
  }

  /** Returns the debugger's address of the hidden page with the sockets, if it is open. */
  async function findHiddenPage(): Promise<string | undefined> {
    const [port] = readFileSync(join(directory, 'browser', 'DevToolsActivePort'), 'utf8').split(
      '\n',
    );
    const pages: unknown = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
    return Array.isArray(pages)
      ? pages.find(({ url }) => url === 'about:blank')?.webSocketDebuggerUrl
      : undefined;
  }

  await t.test('relays requests to Feishu without the headers for the app', async () => {
    const { url, headers, token } = accessFor('https://open.feishu.cn/headers');
    const secret = { 'x-ravk-feishu-upstream-authorization': 'Bearer of Feishu' };
    const response = await fetch(url, { headers: { ...headers, ...secret, 'x-own': 'yes' } });
    const received = await response.text();
    assert.deepEqual(
      [response.headers.get('set-cookie'), response.headers.get('x-ravk-secret')],
      [null, null],
    );
    const { authorization, host, 'x-own': own } = JSON.parse(received);
    assert.deepEqual([authorization, host, own], ['Bearer of Feishu', 'open.feishu.cn', 'yes']);
    assert.equal(received.includes('x-ravk-') || received.includes(String(token)), false);

    const elsewhere = accessFor('https://open.feishu.cn/moved/302?to=https://example.com/');
    const redirected = await fetch(elsewhere.url, elsewhere);
    assert.equal(redirected.status, 502);
    assert.equal(feishu.tunnels.includes('example.com:443'), false);
  });

  await t.test('gives the bot copies of its assistant’s cloud files', async () => {
    const { id } = await appServer.files.myFiles('mei').save('prices.md', 'Tea: 3');
    const { url, headers } = accessFor('', 'material-sync');
    const items = [{ source: 'my-files', kind: 'file', ref: id }];
    const response = await fetch(url, {
      method: 'POST',
      headers,
      body: JSON.stringify({ items }),
    });
    const { result } = Object(await response.json());
    assert.equal(readFileSync(result.entries[0].path, 'utf8'), 'Tea: 3');
  });

  await t.test('streams a large file to Feishu while the bot is still sending it', async () => {
    const { url, headers } = accessFor('https://open.feishu.cn/files/film');
    const type = { 'content-type': 'application/octet-stream' };
    const upload = request(url, { method: 'PUT', headers: { ...headers, ...type } });
    const piece = Buffer.alloc(10 * 1024 * 1024);
    upload.write(piece);
    await eventually(() => feishu.received('film') === piece.length);
    for (let more = 1; more < 5; more += 1) upload.write(piece);
    upload.end();
    const [response] = await once(upload, 'response');
    assert.deepEqual(await json(response), { size: 5 * piece.length });

    const refused = accessFor('https://open.feishu.cn/nothing');
    const early = await fetch(refused.url, {
      method: 'POST',
      headers: { ...refused.headers, ...type },
      body: Buffer.concat([piece, piece, piece]),
    });
    assert.equal(early.status, 404);
  });

  await t.test('opens the bot’s WebSockets in a hidden page of the browser', async () => {
    const first = openSocket();
    await eventually(() => first.received.length === 3);
    first.socket.send(Buffer.from([4]));
    first.socket.send('five');
    await eventually(() => first.received.length === 5);
    const bytes = Buffer.from([1, 2, 3]);
    assert.deepEqual(first.received, ['one', bytes, 'three', Buffer.from([4]), 'five']);

    const crash = new WebSocket(String(await findHiddenPage()));
    const second = openSocket();
    await Promise.all([once(crash, 'open'), once(second.socket, 'open')]);
    crash.send('{"id":1,"method":"Page.crash"}');
    await eventually(() => first.isClosed() && second.isClosed());
    crash.terminate();

    const third = openSocket();
    await eventually(() => third.received.length === 3);
    third.socket.close();
    await eventually(async () => feishu.sockets === 0 && !(await findHiddenPage()));
  });

  await t.test('lets a colleague chat with the bot, also after a restart of the app', async () => {
    const write = (text: string) =>
      fetch(`${feishu.origin}/chat`, { method: 'POST', body: new URLSearchParams({ text }) });
    const connect = async (secret: string) => {
      await user.clicks('App ID');
      await user.types(FEISHU_APP.id);
      await user.clicks('App Secret');
      await user.types(secret);
      await user.clicks('连接机器人');
    };
    await user.clicks('设置');
    await connect('one-that-is-mistyped');
    await user.sees('飞书不接受这个 App ID 和 App Secret');
    await connect(FEISHU_APP.secret);
    await user.sees('机器人已连接');
    await createHarnessControl(launch()).print('stdout', `connected with ${FEISHU_APP.secret}`);
    await eventually(() => log().includes('connected with [REDACTED]'));
    await write('12 × 7');
    const reply = await until('the reply', () => feishu.messages[1]);
    assert.match(reply.text, /\b84\b/);
    const outbox = join(directory, 'feishu-bot-audit-outbox.json');
    await eventually(() => statSync(outbox, { throwIfNoEntry: false }) !== undefined);

    // The bot's WebSocket is still open.
    await quit();
    const files = globSync(['*.json', 'harness/**', 'logs/*'], { cwd: directory })
      .map((name) => join(directory, name))
      .filter((path) => statSync(path).isFile());
    assert.ok(files.some((path) => path.endsWith('feishu-bot-credentials.json')));
    for (const path of files)
      assert.equal(readFileSync(path).includes(FEISHU_APP.secret), false, path);

    start();
    await eventually(() => feishu.sockets === 1);
    await write('3 + 4');
    const next = await until('the next reply', () => feishu.messages[3]);
    assert.match(next.text, /\b7\b/);
    const audited = () => appServer.imAudit.events.length;
    await eventually(() => audited() === 2);
    assert.equal(appServer.imAudit.events[0]?.speaker_name, feishu.messages[0]?.from);
  });

  await t.test('disconnects the bot from Feishu when the user signs out', async () => {
    const { headers, url } = accessFor('https://open.feishu.cn/headers');
    await user.clicks('退出登录');
    await user.sees('确定退出登录？');
    const own = openSocket();
    await once(own.socket, 'open');
    await user.clicks('退出登录');
    await eventually(() => own.isClosed() && feishu.sockets === 0);
    assert.equal((await fetch(url, { headers })).status, 403);
    assert.equal(log().includes(FEISHU_APP.secret), false);
  });

  await t.test('connects the bot again only for the user who has set it up', async () => {
    await user.clicks('登录');
    await app.approveSignIn('jonas');
    await user.clicks('设置');
    await user.sees('还没有连接机器人');
    assert.equal(feishu.sockets, 0);

    await user.clicks('退出登录');
    await user.sees('确定退出登录？');
    await user.clicks('退出登录');
    await user.clicks('登录');
    await app.approveSignIn('mei');
    await user.clicks('设置');
    await user.sees('机器人已连接');
  });
});
