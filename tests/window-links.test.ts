import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { serveForTest } from '../peers/common/listen.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test("opens external links of the agent's page in the system browser", async (t) => {
  const { user, desktop, startAgain } = await startSignedInApp(t);
  const powers = `Object.getOwnPropertyNames(window).filter((name) => /ravk/i.test(name))`;
  const requestedPaths: (string | undefined)[] = [];
  const { origin: site } = await serveForTest(t, ({ url }, response) => {
    requestedPaths.push(url);
    response.setHeader('content-type', 'text/html');
    response.end(`<script>parent.postMessage(${powers}, '*')</script>`);
  });
  const home = await user.evaluate('location.href');

  const pagesFor = {
    [`${site}/link`]: (to: string) => `<a href="${to}">leave</a>`,
    [`${site}/window`]: (to: string) => `<a href="${to}" target="_blank">leave</a>`,
    'https://example.com/': (to: string) => `<a href="${to}">leave</a>`,
    [`${site}/script`]: (to: string) => `<button onclick="window.open('${to}')">leave</button>`,
    [`${site}/form`]: (to: string) => `<form action="${to}"><button>leave</button></form>`,
  };
  for (const [to, pageFor] of Object.entries(pagesFor)) {
    await user.evaluate(`document.body.innerHTML = ${JSON.stringify(pageFor(to))}`);
    await user.clicks('leave');
    await until(`${to} in the system browser`, () =>
      desktop.calls.some(({ values }) => values[0]?.startsWith(to)),
    );
    assert.equal(await user.evaluate('location.href'), home);
  }
  const found = await user.evaluate(`new Promise((resolve) => {
    onmessage = ({ data }) => resolve(data);
    document.body.innerHTML = '<iframe src="${site}/frame"></iframe>';
  })`);
  // The app must not request the address itself, because it would send the harness's cookie.
  assert.deepEqual(requestedPaths, ['/frame']);
  assert.deepEqual([await user.evaluate(`${powers}.length > 0`), found], [true, []]);

  // The test has replaced the content of the agent's page. Starting the app again restores it.
  await startAgain();
  await user.sees('新对话');
});

test("opens the agent's own pages in plain windows, and closes them with the harness", async (t) => {
  const { user, desktop, directory, launch } = await startSignedInApp(t);
  const [port] = readFileSync(join(directory, 'browser', 'DevToolsActivePort'), 'utf8').split('\n');
  const isOpen = async () => {
    const views: unknown = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
    return Array.isArray(views) && views.some(({ url }) => url.endsWith('/?side'));
  };
  await user.evaluate('open("/?side"); undefined');
  await until('the second window', isOpen);
  // The simulated user reads the latest window.
  await user.sees('新对话');
  assert.equal(await user.evaluate('typeof ravkDesktop'), 'undefined');
  process.kill(launch().processId, 'SIGKILL');
  await until('its end', async () => !(await isOpen()));
  assert.deepEqual(desktop.calls, []);
});

test("saves a file of the agent's page where the user wants it", async (t) => {
  const { user, desktop, directory } = await startSignedInApp(t);
  const path = join(directory, 'notes.txt');
  desktop.choose('pick-save-path', path);
  await user.evaluate(`document.body.innerHTML = '<a download="notes.txt">save</a>';
    document.querySelector('a').href = URL.createObjectURL(new Blob(['kept'])); undefined`);
  await user.clicks('save');
  await until('the file', () => existsSync(path));
  assert.equal(readFileSync(path, 'utf8'), 'kept');
  assert.equal(desktop.calls[0]?.values.at(-1), 'notes.txt');

  desktop.choose('pick-save-path', join(directory, 'no', 'such', 'folder'));
  await user.clicks('save');
  await user.sees('文件未能保存');
  await user.clicks('好');

  // A file that the browser can show opens in a window of its own, where it can be saved, too.
  const link = (attributes: string) =>
    user.evaluate(`document.body.innerHTML = '<a href="/style.css" ${attributes}>file</a>'; 1`);
  await link('');
  await user.clicks('file');
  await user.sees(':root');
  await link('download');
  const copy = join(directory, 'copy.css');
  desktop.choose('pick-save-path', copy);
  await user.clicks('file');
  await until('the copy', () => existsSync(copy));
  await user.closesWindow();
  await user.sees('file');
});
