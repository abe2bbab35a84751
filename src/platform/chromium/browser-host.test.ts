import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openPage } from '../../../peers/simulated-user/page-connection.ts';
import { createSimulatedUser } from '../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../scripts/build.ts';
import { isRunning } from '../../../tests/support/processes.ts';
import { eventually } from '../../../tests/support/until.ts';
import { APP_PARTITION } from '../platform.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const browser = createTestBrowser();
const { host } = browser;
const user = createSimulatedUser(browser.profileDirectory);
before(() => host.start());
after(() => browser.end());

/** Closes the window like its own button, which lets the outer page prevent it. */
async function pressClose(): Promise<void> {
  const outerPage = await openPage(browser.profileDirectory, 'app');
  await outerPage.send('Page.close', {}).catch(() => {});
  outerPage.close();
}

/** Simulates a switch to another program and back. */
async function turnToOtherProgram(): Promise<void> {
  const outerPage = await openPage(browser.profileDirectory, 'app');
  await outerPage.evaluate("dispatchEvent(new Event('blur'))");
  outerPage.close();
}

/** Simulates a quick click on the page while something opens over it. */
async function clickPageBehind(): Promise<void> {
  const page = await openPage(browser.profileDirectory, 'webview');
  const mouse = { x: 5, y: 5, button: 'left', clickCount: 1 };
  await page.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
  await page.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
  page.close();
}

test('shows a window in its position, and reports its state', async (t) => {
  const window = browser.openFor(t);
  let changes = 0;
  let focused = 0;
  window.onBoundsChanged(() => {
    changes += 1;
  });
  window.onFocus(() => {
    focused += 1;
  });
  await window.page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  assert.deepEqual([window.visible, window.minimized, changes], [false, false, 0]);

  window.show();
  assert.equal(window.visible, true);
  await eventually(() => focused === 1);
  assert.deepEqual(window.bounds, { x: 50, y: 40, width: 1000, height: 700 });

  window.maximize();
  // The system may report the new size before the new state.
  const fillsScreen = () => window.maximized && window.bounds.width === host.workAreas()[0]?.width;
  await eventually(fillsScreen);
  window.hide();
  assert.deepEqual([window.visible, window.minimized, window.focused], [false, false, false]);
  await eventually(async () => (await user.evaluate('document.visibilityState')) === 'hidden');
  window.show();
  await eventually(async () => (await user.evaluate('document.visibilityState')) === 'visible');
  await eventually(fillsScreen);
  assert.equal(window.visible, true);
  window.minimize();
  await eventually(() => window.minimized);
  window.restore();
  await eventually(() => !window.minimized && fillsScreen());
});

test('keeps the focus in the page while the app shows its window', async (t) => {
  const window = browser.openFor(t);
  const site = await openSite();
  t.after(site.close);
  await window.page.load(site.origin);
  await user.evaluate(`blurs = 0; addEventListener('blur', () => { blurs += 1; }); undefined`);
  window.show();
  await eventually(async () => (await user.evaluate('document.hasFocus()')) === true);
  window.show();
  // This happens after the window was shown.
  window.maximize();
  await eventually(() => window.maximized);
  assert.deepEqual(await user.evaluate('[document.hasFocus(), blurs]'), [true, 0]);
});

test('keeps full screen on a screen that is smaller than the smallest window', async (t) => {
  const window = browser.openFor(t, { minimumHeight: 5000 });
  await window.page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  window.show();
  window.setFullScreen(true);
  await eventually(() => window.fullScreen);
  // A window below its minimum size is enlarged 0.3 s after it was resized.
  await sleep(500);
  assert.equal(window.fullScreen, true);
});

test('closes a window only if no listener prevents it', async () => {
  const window = browser.open();
  const events: string[] = [];
  const stay = window.onClose((event) => {
    events.push('asked');
    event.preventDefault();
  });
  window.onClosed(() => void events.push('closed'));
  const stopListening = host.onAllWindowsClosed(() => void events.push('all closed'));
  const site = await openSite();
  await window.page.load(site.origin);
  window.show();
  for (const count of [1, 2, 3]) {
    // The browser ignores a second click within a few milliseconds.
    await eventually(async () => {
      await pressClose();
      return events.length >= count;
    });
  }
  window.close();
  assert.equal(await user.text(), '/');
  assert.deepEqual([...new Set(events.splice(0))], ['asked']);

  stay();
  const load = window.page.load(`${site.origin}/late`).catch((error: unknown) => error);
  await eventually(async () => {
    if (!window.destroyed) await pressClose().catch(() => {});
    return events.length === 2;
  });
  assert.deepEqual(events, ['closed', 'all closed']);
  assert.deepEqual([window.destroyed, window.page.destroyed, host.windows()], [true, true, []]);
  await load;
  await assert.rejects(window.page.load(site.origin), { code: 'ERR_ABORTED' });
  stopListening();
  site.close();
});

test('shows a notification without an open window', async () => {
  const { ended, close } = await host.showNotification({ title: '"Title"', body: '</script>' });
  await close();
  assert.equal(await ended, 'closed');
});

const QUESTION = {
  title: 'Test',
  message: '要退出登录吗？',
  detail: 'The agent stops.',
  buttons: ['Cancel', 'Later', 'Sign Out'],
  defaultIndex: 2,
  cancelIndex: 0,
};

test('closes a message by its buttons, Enter and Escape', async (t) => {
  const window = browser.openFor(t);
  await window.page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  const acts: readonly (readonly [act: () => Promise<void>, answer: number])[] = [
    [() => user.clicks('Later'), 1],
    [() => user.presses('Enter'), 2],
    [() => user.presses('Escape'), 0],
    [
      async () => {
        await user.clicks(QUESTION.message);
        await user.presses('Enter');
      },
      2,
    ],
    [
      async () => {
        await clickPageBehind();
        // The page has the focus for a moment.
        await eventually(async () => {
          await user.presses('Escape');
          return !(await user.text()).includes(QUESTION.message);
        });
      },
      0,
    ],
    [
      async () => {
        await user.presses('Tab', 'shift');
        await turnToOtherProgram();
        await user.presses('Enter');
      },
      1,
    ],
    [async () => window.close(), 0],
  ];
  for (const [act, answer] of acts) {
    const answered = host.showMessage(QUESTION, window);
    await user.sees(QUESTION.message);
    await act();
    assert.equal(await answered, answer);
  }
});

test('shows a message without an open window, and cancels it when its window is closed', async () => {
  const acts: readonly (readonly [act: () => Promise<void>, answer: number])[] = [
    [() => user.presses('Enter'), 2],
    [pressClose, 0],
  ];
  for (const [act, answer] of acts) {
    const answered = host.showMessage({ ...QUESTION, detail: QUESTION.detail.repeat(20) });
    await user.sees(QUESTION.message);
    // At first, the new window is as wide as the last one.
    const isComplete = 'document.querySelector("dialog").clientHeight <= innerHeight';
    await eventually(async () => (await user.evaluate(isComplete)) === true);
    // The window may close before the browser responds.
    await act().catch(() => {});
    assert.equal(await answered, answer);
  }
});

test("applies the app's theme to pages", async (t) => {
  const window = browser.openFor(t);
  t.after(() => host.theme.setSource('system'));
  const site = await openSite();
  t.after(site.close);
  let changes = 0;
  t.after(
    host.theme.onChanged(() => {
      changes += 1;
    }),
  );
  const dark = () => user.evaluate('matchMedia("(prefers-color-scheme: dark)").matches');
  await window.page.load(site.origin);
  assert.deepEqual([host.theme.dark, await dark()], [false, false]);
  host.theme.setSource('dark');
  host.theme.setSource('dark');
  await eventually(async () => (await dark()) === true);
  await window.page.load(`${site.origin}/next`);
  assert.deepEqual([await dark(), changes], [true, 1]);
});

test('reports a lost browser once, rejects pending calls, and starts it again', async (t) => {
  const own = createTestBrowser();
  t.after(() => own.end());
  const site = await openSite((path) => path === '/silent');
  t.after(site.close);
  await own.host.start();
  const window = own.open();
  const events: string[] = [];
  own.host.onLost(() => void events.push('lost'));
  window.onClosed(() => void events.push('closed'));
  const waiting = window.page.load(`${site.origin}/silent`);
  await eventually(() => site.requests.length === 1);

  process.kill(browserProcess(own.profileDirectory) ?? 0, 'SIGKILL');
  const filter = { script: '', facts: undefined };
  await assert.rejects(window.openGuest({ partition: 'late', filter }));
  await assert.rejects(waiting, { code: 'ERR_ABORTED' });
  await assert.rejects(own.host.partition(APP_PARTITION).erase());
  assert.deepEqual([events, window.destroyed, own.host.windows()], [['lost'], true, []]);
  assert.throws(() => own.open(), /not running/);

  await own.host.start();
  const next = own.open();
  await next.page.load(site.origin);
  assert.equal(next.page.address, `${site.origin}/`);
  await own.host.stop();
  assert.equal(browserProcess(own.profileDirectory), undefined);
  assert.deepEqual(events, ['lost']);
});

test('treats a crash of the outer page as a lost browser', async (t) => {
  const own = createTestBrowser();
  t.after(() => own.end());
  await own.host.start();
  const events: string[] = [];
  own.host.onLost(() => void events.push('lost'));
  own.host.onAllWindowsClosed(() => void events.push('all closed'));
  const window = own.open();
  window.onClosed(() => void events.push('closed'));
  await window.page.load(`file://${own.ownPagesDirectory}/splash.html`);
  const outerPage = await openPage(own.profileDirectory, 'app');
  void outerPage.send('Page.crash', {}).catch(() => {});
  await eventually(() => events.length > 0);
  outerPage.close();
  await own.host.start();
  assert.deepEqual(events, ['lost']);
});

test("sets the badge of the app's icon", async (t) => {
  await browser.openFor(t).page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  const outerPage = await openPage(browser.profileDirectory, 'app');
  t.after(outerPage.close);
  await outerPage.evaluate(`{
    const { setAppBadge } = Navigator.prototype;
    Navigator.prototype.setAppBadge = function (count) {
      globalThis.badge = count;
      return setAppBadge.call(this, count);
    };
  }`);
  await host.setBadgeCount(3);
  assert.equal(await outerPage.evaluate('badge'), 3);
});

test("has Windows's buttons in the window, because the browser draws none there", async (t) => {
  const window = browser.openFor(t);
  await window.page.load(`file://${browser.ownPagesDirectory}/splash.html`);
  window.show();
  const outerPage = await openPage(browser.profileDirectory, 'app');
  t.after(() => outerPage.close());
  const press = (name: string) =>
    outerPage.evaluate(`document.querySelector('.window-buttons .${name}').click()`);
  await press('maximize');
  await eventually(() => window.maximized);
  await press('maximize');
  await eventually(() => !window.maximized);
  await press('minimize');
  await eventually(() => window.minimized);
  let requests = 0;
  window.onClose(() => {
    requests += 1;
  });
  await press('close').catch(() => {});
  await eventually(() => window.destroyed);
  assert.equal(requests, 1);
});

test('stops a browser that is still starting', async (t) => {
  const own = createTestBrowser();
  t.after(() => own.end());
  const started = own.host.start();
  await Promise.all([assert.rejects(started), own.host.stop()]);
  assert.equal(browserProcess(own.profileDirectory), undefined);
});

test('waits for a browser that still uses the profile', async (t) => {
  const own = createTestBrowser();
  t.after(() => own.end());
  const former = spawn(
    process.env.ORVANE_BROWSER ?? 'chromium',
    ['--headless=new', '--no-sandbox', `--user-data-dir=${own.profileDirectory}`, 'about:blank'],
    { stdio: 'ignore' },
  );
  const lock = `${own.profileDirectory}/SingletonLock`;
  await eventually(() => existsSync(`${own.profileDirectory}/SingletonSocket`));
  // Simulates a computer that was renamed.
  const holder = browserProcess(own.profileDirectory);
  rmSync(lock);
  symlinkSync(`former-name-${holder}`, lock);
  setTimeout(() => former.kill(), 1000);
  await own.host.start();
  assert.notEqual(former.exitCode ?? former.signalCode, null);
  assert.equal(own.host.workAreas().length, 1);
});

test("installs the outer page while another program lists the browser's pages", async (t) => {
  const own = createTestBrowser();
  t.after(() => own.end());
  rmSync(own.profileDirectory, { recursive: true, force: true });
  let lists = 0;
  const listing = setInterval(async () => {
    const address = await readFile(`${own.profileDirectory}/DevToolsActivePort`, 'utf8').catch(
      () => undefined,
    );
    if (!address) return;
    await fetch(`http://127.0.0.1:${Number.parseInt(address, 10)}/json/list`).catch(() => {});
    lists += 1;
  }, 20);
  t.after(() => clearInterval(listing));
  await own.host.start();
  assert.ok(lists > 0);
});

/** Returns the process that the browser's lock names. A killed browser leaves its lock behind. */
function browserProcess(profileDirectory: string): number | undefined {
  try {
    const holder = Number(readlinkSync(`${profileDirectory}/SingletonLock`).split('-').at(-1));
    return isRunning(holder) ? holder : undefined;
  } catch {
    return undefined;
  }
}
