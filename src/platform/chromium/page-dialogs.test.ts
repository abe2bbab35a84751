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
const person = createSimulatedUser(browser.profileDirectory);
before(() => browser.host.start());
after(() => browser.end());

const BOUNDS = { x: 400, y: 50, width: 500, height: 500 };
const SEEN = { bounds: BOUNDS, seen: [BOUNDS] };
/** Unlike a page, it never waits for a person. */
const IS_ASKED = `document.querySelector('dialog[open]') !== null`;

interface Shown {
  readonly window: DesktopWindow;
  readonly guest: Guest;
  readonly host: string;
  /** Around all pages. */
  readonly outer: PageConnection;
  /** Settles when the dialog is there. */
  untilAsked(): Promise<void>;
}

/** A page of the app with a web page in it, both before the person. */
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
  guest.place(SEEN);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);
  await eventually(async () => (await outer.evaluate('screenX')) === 50);
  const untilAsked = () => eventually(async () => (await outer.evaluate(IS_ASKED)) === true);
  return { window, guest, host: new URL(site.origin).host, outer, untilAsked };
}

test('a page asks the person who has it before them, and stops when they have had enough', async (t) => {
  const { host, outer, untilAsked } = await show(t);
  const page = person.at('/guest');
  const cases: readonly (readonly [
    script: string,
    text: string,
    answer: () => Promise<void>,
    result: unknown,
  ])[] = [
    ['confirm("Delete it?\\nFor ever?")', 'Delete it?\nFor ever?', () => person.clicks('OK'), true],
    ['confirm("And this?")', 'And this?', () => person.presses('Escape'), false],
    [
      'prompt("Its name?", "Untitled")',
      'Its name?',
      async () => {
        await person.types('Mei');
        await person.presses('Enter');
      },
      'Mei',
    ],
    ['prompt("Its age?")', 'Its age?', () => person.clicks('Cancel'), null],
    [
      '[alert("<b>"), confirm("?"), prompt("?")]',
      '<b>',
      () => person.clicks('Block More Dialogs'),
      [null, false, null],
    ],
  ];
  const mouse = { x: 600, y: 300, button: 'left', clickCount: 1 };
  await eventually(async () => {
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
    return (await person.evaluate('document.hasFocus()')) === false;
  });
  for (const [script, text, answer, result] of cases) {
    const answered = page.evaluate(script);
    await untilAsked();
    // What the browser itself has of it must last as long as the person thinks.
    await outer.send('HeapProfiler.collectGarbage', {});
    assert.ok((await person.text()).startsWith(`${host} says\n\n${text}`), await person.text());
    await answer();
    assert.deepEqual(await answered, result);
  }
});

test('the keyboard stays in the dialog of a page until it is answered', async (t) => {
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
      const answered = person.at(path).evaluate(script);
      await untilAsked();
      // As if the user had come from another part of the window.
      await outer.evaluate(`document.querySelector('[data-layer=${layer}] > *').focus()`);
      await eventually(async () => {
        const focused = `document.hasFocus() && document.activeElement.matches('.default')`;
        return (await outer.evaluate(focused)) === true;
      });
      for (const key of [...keys, 'Enter'] as const) await person.presses(key);
      assert.equal(await answered, result);
    }
  }
});

test('a page goes on by itself when nobody has it before them any more, or the program wants it', async (t) => {
  const { window, guest, untilAsked } = await show(t);
  const page = person.at('/guest');
  const devTools = await guest.openDevTools();
  const expression = 'confirm("Does the agent wait?")';
  const acts: Readonly<Record<string, () => unknown>> = {
    'left alone': () => guest.place({ ...SEEN, seen: [] }),
    'clicked through': () => guest.place({ ...SEEN, untouched: true }),
    'typed into': () => guest.press({ key: 'a', modifiers: [], text: 'a' }),
    pictured: () => guest.capture({ type: 'png' }),
    commanded: () => devTools.send('Runtime.evaluate', { expression }),
    minimised: () => window.minimize(),
  };
  for (const [name, act] of Object.entries(acts)) {
    guest.place(SEEN);
    const answered = page.evaluate('confirm("?")');
    await untilAsked();
    await act();
    assert.equal(await answered, false, name);
  }
  assert.equal(await page.evaluate('confirm("?")'), false);
  window.restore();
  window.show();
});

test('a frame of another server asks nobody for anything in the name of the page', async (t) => {
  await show(t);
  const other = await openSite((_path, response) => {
    response.end(`<script>parent.postMessage(prompt('Your password?'), '*')</script>`);
    return true;
  });
  t.after(other.close);
  for (const path of ['/page', '/guest']) {
    const heard = person.at(path).evaluate(`new Promise((resolve) => {
      onmessage = ({ data }) => resolve(data);
      document.body.append(Object.assign(document.createElement('iframe'), { src: '${other.origin}' }));
    })`);
    assert.equal(await heard, null);
  }
});

test('no load waits for the person, though the page asks while it loads', async (t) => {
  const { window, guest, host, outer, untilAsked } = await show(t);
  for (let turn = 0; turn < 2; turn += 1) {
    await guest.load(`http://${host}/asks`);
    await untilAsked();
    assert.equal(guest.loading, false);
  }
  await person.clicks('OK');
  await eventually(async () => !(await outer.evaluate(IS_ASKED)));

  // The next page has a process of its own, and what the former still asks must not end the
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
  await person.clicks('OK');
  await eventually(async () => !(await outer.evaluate(IS_ASKED)));
  const answered = person.evaluate('confirm("?")');
  await untilAsked();
  assert.equal(await person.text(), '?\n\nCancel\nOK');
  assert.equal(await window.page.evaluate('7'), 7);
  assert.equal(await answered, false);
});
