import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openPage, type PageConnection } from '../../../peers/simulated-user/page-connection.ts';
import { createSimulatedUser } from '../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import type { DesktopWindow, Guest } from '../platform.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const browser = createTestBrowser({ language: 'en' });
const user = createSimulatedUser(browser.profileDirectory);
before(() => browser.host.start());
after(() => browser.end());

const BOUNDS = { x: 400, y: 50, width: 500, height: 500 };
const VISIBLE = { bounds: BOUNDS, visibleParts: [BOUNDS] };
/** Evaluated in the outer page, because a page with an open dialog does not respond. */
const IS_ASKED = `document.querySelector('dialog[open]') !== null`;
/** Evaluated in the outer page. The app closes dialogs of a web page that is not in front yet. */
const IS_IN_FRONT = `document.querySelector('[data-layer=in]')?.style.pointerEvents === ''`;

interface Shown {
  readonly window: DesktopWindow;
  readonly guest: Guest;
  readonly host: string;
  /** The outer page. */
  readonly outer: PageConnection;
  /** Places the web page in front, where the user can click it. */
  display(): Promise<void>;
  /** Resolves when a dialog is open. */
  untilAsked(): Promise<void>;
}

/** Opens a page of the app with a web page in it, both visible. */
async function show(t: TestContext): Promise<Shown> {
  const site = await openSite((path, response) => {
    const asks = path.startsWith('/asks');
    if (asks)
      response.end(
        `<title>asks</title><script>do alert('Hello'); while (${path === '/asks?endless'})</script>`,
      );
    return asks;
  });
  t.after(site.close);
  const window = browser.openFor(t);
  await window.page.load(`${site.origin}/page`);
  window.show();
  const guest = await window.openGuest({
    partition: 'persist:guests',
    filter: { script: 'decideBy(() => undefined)', facts: undefined },
  });
  await guest.load(`${site.origin}/guest`);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  const display = async () => {
    guest.place(VISIBLE);
    await eventually(async () => (await outer.evaluate(IS_IN_FRONT)) === true);
  };
  await display();
  await eventually(async () => (await outer.evaluate('screenX')) === 50);
  const untilAsked = () => eventually(async () => (await outer.evaluate(IS_ASKED)) === true);
  return { window, guest, host: new URL(site.origin).host, outer, display, untilAsked };
}

test('shows the dialogs of a visible page until the user blocks them', async (t) => {
  const { host, outer, untilAsked } = await show(t);
  const page = user.at('/guest');
  const cases: readonly (readonly [
    script: string,
    text: string,
    answer: () => Promise<void>,
    result: unknown,
  ])[] = [
    ['confirm("Delete it?\\nFor ever?")', 'Delete it?\nFor ever?', () => user.clicks('OK'), true],
    ['confirm("And this?")', 'And this?', () => user.presses('Escape'), false],
    [
      'prompt("Its name?", "Untitled")',
      'Its name?',
      async () => {
        await user.types('Mei');
        await user.presses('Enter');
      },
      'Mei',
    ],
    ['prompt("Its age?")', 'Its age?', () => user.clicks('Cancel'), null],
    [
      '[alert("<b>"), confirm("?"), prompt("?")]',
      '<b>',
      () => user.clicks('Block More Dialogs'),
      [null, false, null],
    ],
  ];
  const mouse = { x: 600, y: 300, button: 'left', clickCount: 1 };
  await eventually(async () => {
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
    return (await user.evaluate('document.hasFocus()')) === false;
  });
  for (const [script, text, answer, result] of cases) {
    const answered = page.evaluate(script);
    await untilAsked();
    // The browser's dialog object must survive a garbage collection.
    await outer.send('HeapProfiler.collectGarbage', {});
    assert.ok((await user.text()).startsWith(`${host} says\n\n${text}`), await user.text());
    await answer();
    assert.deepEqual(await answered, result);
  }
});

test("keeps the focus in a page's dialog until it is closed", async (t) => {
  const { outer, untilAsked } = await show(t);
  const cases = [
    { script: 'alert("!")', keys: ['Tab', 'Tab', 'Tab'], result: undefined },
    { script: 'confirm("?")', keys: ['Tab'], result: false },
    // By now there is a third button.
    { script: 'confirm("?")', keys: ['Tab', 'Tab', 'Tab'], result: true },
  ] as const;
  for (const [path, layer] of [
    ['/page', 'page'],
    ['/guest', 'in'],
  ] as const) {
    for (const { script, keys, result } of cases) {
      const answered = user.at(path).evaluate(script);
      await untilAsked();
      // Simulates a user who comes from another part of the window.
      await outer.evaluate(`document.querySelector('[data-layer=${layer}] > *').focus()`);
      await eventually(async () => {
        const focused = `document.hasFocus() && document.activeElement.matches('.default')`;
        return (await outer.evaluate(focused)) === true;
      });
      for (const key of [...keys, 'Enter'] as const) await user.presses(key);
      assert.equal(await answered, result);
    }
  }
});

test('closes a dialog when its page is hidden or the agent needs the page', async (t) => {
  const { window, guest, outer, display, untilAsked } = await show(t);
  const page = user.at('/guest');
  // The window hides the page before the process knows that the dialog was shown.
  await outer.evaluate(`new MutationObserver((_, observer) => {
    observer.disconnect();
    document.querySelector('[data-layer=in]').dataset.layer = 'behind';
    document.dispatchEvent(new Event('visibilitychange'));
  }).observe(document.body, { childList: true })`);
  assert.equal(await page.evaluate('confirm("?")'), false, 'hidden at once');

  const devTools = await guest.openDevTools();
  const expression = 'confirm("Does the agent wait?")';
  const acts: Readonly<Record<string, () => unknown>> = {
    'left alone': () => guest.place({ ...VISIBLE, visibleParts: [] }),
    'clicked through': () => guest.place({ ...VISIBLE, ignoresClicks: true }),
    'typed into': () => guest.press({ key: 'a', modifiers: [], text: 'a' }),
    pictured: () => guest.capture({ type: 'png' }),
    commanded: () => devTools.send('Runtime.evaluate', { expression }),
    minimised: () => window.minimize(),
  };
  for (const [name, act] of Object.entries(acts)) {
    await display();
    const answered = page.evaluate('confirm("?")');
    await untilAsked();
    await act();
    assert.equal(await answered, false, name);
  }
  assert.equal(await page.evaluate('confirm("?")'), false);
  window.restore();
  window.show();
});

test('shows no dialogs of a frame from another server', async (t) => {
  await show(t);
  const other = await openSite((_path, response) => {
    response.end(`<script>parent.postMessage(prompt('Your password?'), '*')</script>`);
    return true;
  });
  t.after(other.close);
  for (const path of ['/page', '/guest']) {
    const received = user.at(path).evaluate(`new Promise((resolve) => {
      onmessage = ({ data }) => resolve(data);
      document.body.append(Object.assign(document.createElement('iframe'), { src: '${other.origin}' }));
    })`);
    assert.equal(await received, null);
  }
});

test('finishes a load while the page shows a dialog', async (t) => {
  const { window, guest, host, outer, untilAsked } = await show(t);
  for (let turn = 0; turn < 2; turn += 1) {
    await guest.load(`http://${host}/asks`);
    await untilAsked();
    assert.equal(guest.loading, false);
  }
  await user.clicks('OK');
  await eventually(async () => !(await outer.evaluate(IS_ASKED)));

  // The next page has another process. A dialog that the last page still opens must not crash the
  // browser.
  for (let turn = 0; turn < 10; turn += 1) {
    void guest.load(`http://${host}/asks?endless`).catch(() => {});
    await (turn === 0 ? untilAsked() : sleep(turn * 20));
    const next = `http://${host.replace('127.0.0.1', 'localhost')}/guest`;
    await guest.load(next);
    assert.equal(guest.address, next);
  }

  await window.page.load(`http://${host}/asks?page`);
  await untilAsked();
  await user.clicks('OK');
  await eventually(async () => !(await outer.evaluate(IS_ASKED)));
  const answered = user.evaluate('confirm("?")');
  await untilAsked();
  assert.equal(await user.text(), '?\n\nCancel\nOK');
  assert.equal(await window.page.evaluate('7'), 7);
  assert.equal(await answered, false);
});
