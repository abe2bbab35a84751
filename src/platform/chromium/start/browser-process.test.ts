import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { createSimulatedUser } from '../../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../../scripts/build.ts';
import { createTestBrowser, openSite } from '../test-browser.ts';

await build();
const browser = createTestBrowser({
  language: 'zh-CN',
  extraArguments: [
    '--remote-debugging-port=0',
    '--password-store=basic',
    '--use-mock-keychain',
    '--host-resolver-rules=MAP *.test 127.0.0.1',
  ],
});
const user = createSimulatedUser(browser.profileDirectory);

const settings = mkdtempSync(join(tmpdir(), 'orvane-settings-'));
const desktop = join(settings, 'Mein $chreibtisch');

before(async () => {
  mkdirSync(desktop);
  // The last line counts.
  const lines = ['XDG_DESKTOP_DIR="$HOME"', ` XDG_DESKTOP_DIR = "${desktop.replace('$', '\\$')}"`];
  writeFileSync(join(settings, 'user-dirs.dirs'), lines.join('\n'));
  process.env.XDG_CONFIG_HOME = settings;
  // The first start: the browser still has to install the outer page.
  rmSync(browser.profileDirectory, { recursive: true, force: true });
  // Lock of a killed browser, from before the computer was renamed.
  mkdirSync(browser.profileDirectory, { recursive: true });
  symlinkSync('former-name-1', `${browser.profileDirectory}/SingletonLock`);
  await browser.host.start();
});
after(async () => {
  await browser.end();
  rmSync(settings, { recursive: true });
});

test('leaves no icon on the desktop at the first start', () => {
  assert.deepEqual(readdirSync(desktop), []);
});

test("accepts host rules of developers, and requests pages in the app's language", async (t) => {
  const window = browser.openFor(t);
  const languages: (string | undefined)[] = [];
  const site = await openSite((_path, response) => {
    languages.push(response.req.headers['accept-language']);
    return false;
  });
  t.after(site.close);
  const { port } = new URL(site.origin);
  await window.page.load(`http://shop.test:${port}/`);
  assert.equal(await user.text(), '/');
  assert.match(String(languages), /^zh-CN/);
  assert.equal(await user.evaluate('navigator.language'), 'zh-CN');
  const month = 'new Date(0).toLocaleDateString(undefined, { month: "long" })';
  assert.equal(await user.evaluate(month), '一月');
});

test('starts with a copied profile, Chinese letters in its path, and no UTF-8 locale', async (t) => {
  const { LC_ALL } = process.env;
  process.env.LC_ALL = 'C';
  t.after(() => {
    if (LC_ALL === undefined) delete process.env.LC_ALL;
    else process.env.LC_ALL = LC_ALL;
  });
  const profileDirectory = join(settings, '浏览器');
  mkdirSync(profileDirectory);
  // Lock of a killed browser in a data folder that was copied without links.
  writeFileSync(join(profileDirectory, 'SingletonLock'), 'name-1');
  const own = createTestBrowser({ profileDirectory });
  t.after(own.end);
  await own.host.start();
  const window = own.openFor(t);
  await window.page.load(`file://${own.ownPagesDirectory}/splash.html`);
});

test('runs timers of a page in a hidden window at full speed', async (t) => {
  const window = browser.openFor(t);
  await window.page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  window.show();
  window.hide();
  // Slowed timers run once a second.
  const time = user.evaluate(`new Promise((resolve) => {
    const start = performance.now();
    let rest = 40;
    const tick = () => rest-- ? setTimeout(tick, 5) : resolve(performance.now() - start);
    document.visibilityState === 'hidden'
      ? tick()
      : document.addEventListener('visibilitychange', tick, { once: true });
  })`);
  assert.ok(Number(await time) < 10_000, `${await time}`);
});
