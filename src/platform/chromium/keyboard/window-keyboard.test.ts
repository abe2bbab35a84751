import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openPage } from '../../../../peers/simulated-user/page-connection.ts';
import { build } from '../../../../scripts/build.ts';
import { eventually } from '../../../../tests/support/until.ts';
import { createSeparateClipboard } from '../../../common/separate-clipboard.ts';
import { createTestBrowser, openSite } from '../test-browser.ts';
import type { View } from '../view.ts';
import {
  INITIAL_KEYBOARD_STATE,
  type KeyboardEvent,
  nextKeyboardState,
} from './next-keyboard-state.ts';
import { createWindowKeyboard } from './window-keyboard.ts';

/** "own" is the window's own page, "web" a web page with a frame in a frame, "agent" the agent's. */
type Place = 'own' | 'web' | 'frame' | 'inner' | 'agent';
type UserAction = 'click' | 'tap' | 'scroll';
type Step =
  | `${UserAction} ${Place}`
  | 'click web while the agent types'
  | 'hide web'
  | 'cover web'
  | 'close web'
  | 'agent clicks'
  | 'agent types'
  | 'agent presses Tab';

const KEY = { key: 'x', modifiers: [], text: 'x' } as const;
const TAB = { key: 'Tab', modifiers: [], text: undefined } as const;

/** What happens, and where the next text of the user must land. */
const CASES: readonly (readonly [steps: readonly Step[], receiver: Place])[] = [
  [['click own', 'agent clicks'], 'own'],
  [['click web', 'agent types'], 'web'],
  [['click frame', 'click inner', 'agent clicks'], 'inner'],
  [['click inner', 'click frame', 'agent types'], 'frame'],
  [['click own', 'click web while the agent types'], 'web'],
  [['click own', 'tap web'], 'web'],
  [['click own', 'scroll web'], 'own'],
  [['click own', 'scroll frame'], 'own'],
  // This page always believes that it has the focus.
  [['click own', 'agent clicks', 'scroll agent'], 'own'],
  [['click inner', 'scroll web', 'agent types'], 'inner'],
  [['click own', 'click web', 'scroll web'], 'web'],
  [['click agent', 'agent clicks'], 'agent'],
  [['click own', 'agent clicks', 'agent presses Tab'], 'own'],
  [['click web', 'agent clicks', 'agent presses Tab'], 'web'],
  [['click web', 'hide web'], 'own'],
  [['click web', 'cover web'], 'own'],
  [['click web', 'close web'], 'own'],
];

/** The view that shows each place. */
const VIEWS = { own: 'own', web: 'web', frame: 'web', inner: 'web', agent: 'agent' } as const;

/** Returns the action and the place of a step in which the user does something. */
function parseUserStep(step: Step): readonly [action: UserAction, place: Place] {
  const [action, place] = step.split(' ');
  return [action as UserAction, place as Place];
}

/** Returns what happens to the keyboard during the step. */
function eventsOf(step: Step): readonly KeyboardEvent<Place>[] {
  const duringInput = (type: 'press' | 'key', view: Place) =>
    [
      { type: 'borrow', view: 'agent', clicks: view === 'agent' && type === 'press' },
      { type: 'arrived' },
      { type, view },
      { type: 'return' },
      // A key of the user that arrives while the focus moves.
      { type: 'key', view: 'agent' },
      { type: 'arrived' },
    ] as const;
  if (step === 'agent clicks') return duringInput('press', 'agent');
  if (step === 'agent types' || step === 'agent presses Tab') return duringInput('key', 'agent');
  if (step === 'click web while the agent types') return duringInput('press', 'web');
  if (step === 'hide web' || step === 'cover web' || step === 'close web')
    return [{ type: 'hide', view: 'web' }];
  const [action, place] = parseUserStep(step);
  return action === 'scroll' ? [] : [{ type: 'press', view: VIEWS[place] }];
}

test('decides which view receives the text of the user', () => {
  for (const [steps, receiver] of CASES) {
    const state = steps.flatMap(eventsOf).reduce(nextKeyboardState<Place>, INITIAL_KEYBOARD_STATE);
    assert.equal(state.user ?? 'own', VIEWS[receiver], steps.join(', '));
  }
});

test('does not take an input of the agent for the return of the user', async () => {
  const focused: boolean[] = [];
  const focus = { update: (isHeld: boolean) => void focused.push(isHeld) };
  const openView = () => {
    const session = { ended: new Promise<void>(() => {}) };
    // Like the browser, this gives a page the focus though another program has it.
    const call = async () => {
      keyboard.report({ type: 'focus', focused: true }, page);
      return 'page';
    };
    const view = { session, call, onEvent() {} } as unknown as View;
    const page = { view, isFrame: false, run: async () => {} };
    return page;
  };
  const own = openView();
  const window = { mainView: own.view, outerPage: own.view.session, call: own.view.call };
  const keyboard = createWindowKeyboard({ opening: Promise.resolve(window) as never, focus });
  const agent = openView();
  for (const { view } of [own, agent])
    keyboard.addView(view, { run: async () => {}, emulateFocus: async () => {} });
  await keyboard.setUsedByAgent(agent.view, true);
  keyboard.report({ type: 'focus', focused: true }, own);
  keyboard.report({ type: 'focus', focused: false }, own);
  focused.length = 0;
  // The user's page may report late that the agent has borrowed the keyboard.
  const input = async () => keyboard.report({ type: 'focus', focused: false }, own);
  for (let count = 0; count < 2; count += 1) await keyboard.sendInput(agent.view, input);
  assert.ok(focused.length > 0 && !focused.includes(true));
  keyboard.report({ type: 'focus', focused: false }, own);
  keyboard.expectFocus();
  keyboard.report({ type: 'focus', focused: true }, own);
  assert.ok(!focused.includes(true));
  keyboard.report({ type: 'press' }, own);
  assert.equal(focused.at(-1), true);
});

test('lets the agent use a page when the user has paused there', async (t) => {
  const session = { ended: new Promise<void>(() => {}) };
  const openView = () => {
    const view = { session, call: async () => 'page', onEvent() {} } as unknown as View;
    keyboard.addView(view, { run: async () => {}, emulateFocus: async () => {} });
    return { view, isFrame: false, run: async () => {} };
  };
  const opening = new Promise<never>(() => {});
  const keyboard = createWindowKeyboard({ opening, focus: { update() {} } });
  const [own, agent] = [openView(), openView()];
  /** Returns true if the agent must wait. */
  const waits = async (isBeforeInput = false) => {
    const signal = AbortSignal.timeout(20);
    const paused = keyboard.untilPause(agent.view, isBeforeInput, signal);
    return paused.then(
      () => false,
      (error) => error === signal.reason,
    );
  };
  for (const type of ['press', 'key'] as const) {
    const clicks = type === 'press';
    const input = async () => keyboard.report({ type }, agent);
    keyboard.report({ type }, agent);
    assert.equal(await waits(), true);
    const later = performance.now() + 3000;
    const clock = t.mock.method(performance, 'now', () => later);
    // The agent does not wait because of its own input.
    await keyboard.sendInput(agent.view, input, { clicks });
    assert.equal(await waits(), false);
    // The agent presses a key, so a click is the user's.
    await keyboard.sendInput(agent.view, async () => keyboard.report({ type: 'press' }, agent));
    assert.equal(await waits(), true);
    clock.mock.restore();
    keyboard.report({ type }, own);
    assert.equal(await waits(), false);
  }
  keyboard.report({ type: 'typing', typing: true }, own);
  assert.equal(await waits(), false);
  const input = waits(true);
  keyboard.report({ type: 'typing', typing: false }, own);
  keyboard.report({ type: 'press' }, agent);
  assert.equal(await input, true);
});

test("connects the input method when the user comes to the agent's page, not while they write", async () => {
  const session = { ended: new Promise<void>(() => {}) };
  const commands: string[] = [];
  const openPage = () => {
    const view = { session, onEvent() {} } as unknown as View;
    keyboard.addView(view, { run: async () => {}, emulateFocus: async () => {} });
    return { view, isFrame: false, run: async (command: string) => void commands.push(command) };
  };
  const opening = new Promise<never>(() => {});
  const keyboard = createWindowKeyboard({ opening, focus: { update() {} } });
  const [own, agent] = [openPage(), openPage()];
  await keyboard.setUsedByAgent(agent.view, true);
  for (const page of [own, agent, agent]) keyboard.report({ type: 'press' }, page);
  for (const page of [agent, agent, own]) keyboard.report({ type: 'key' }, page);
  assert.deepEqual(commands, ['claimInputMethod()']);
});

test('returns to the menu button after its menu, but to the page for a command', async () => {
  const calls: string[] = [];
  const session = { ended: new Promise<void>(() => {}) };
  const focusPage = async () => {
    calls.push('page');
    return 'page';
  };
  const view = { session, call: focusPage, onEvent() {} } as unknown as View;
  const window = {
    mainView: view,
    outerPage: session,
    call: async (name: string) => void calls.push(name),
  };
  const opening = Promise.resolve(window) as never;
  const keyboard = createWindowKeyboard({ opening, focus: { update() {} } });
  await opening;
  keyboard.reportOuter({ type: 'button-focus' });
  await keyboard.giveBack();
  await keyboard.giveBack(async () => void calls.push('command'));
  assert.deepEqual(calls, ['focusButton', 'page', 'command']);
});

/** Position of each place in the window. Its text field is in the upper left corner. */
const CORNERS: Readonly<Record<Place, readonly [x: number, y: number]>> = {
  own: [0, 0],
  web: [0, 100],
  frame: [0, 200],
  inner: [0, 300],
  agent: [500, 100],
};

test('sends the text of the user to that page in a real window', async (t) => {
  await build();
  const browser = createTestBrowser();
  t.after(() => browser.end());
  await browser.host.start();
  const site = await openSite((path, response) => {
    const { origin } = site;
    const frames: Readonly<Record<string, string>> = {
      '/web': `${origin.replace('127.0.0.1', 'localhost')}/frame`,
      '/frame': `${origin}/inner`,
    };
    const frame = frames[path];
    response.end(`<title>${path}</title>
      <style>body { height: 3000px } input, iframe { position: fixed; left: 0 }</style>
      <input style="top: 0" oninput="if (event.data === 'u') navigator.sendBeacon('/typed${path}')">
      ${frame ? `<iframe src="${frame}" style="top: 100px; border: 0; height: 300px"></iframe>` : ''}`);
    return true;
  });
  t.after(site.close);
  const window = browser.open();
  await window.page.load(`${site.origin}/own`);
  window.show();
  await eventually(() => window.focused);
  const outer = await openPage(browser.profileDirectory, 'app');
  t.after(outer.close);

  const inFront = (place: Place) => {
    const [x, y] = CORNERS[place];
    const bounds = { x, y, width: 400, height: 500 };
    return { bounds, visibleParts: [bounds] };
  };
  const openGuest = async (place: 'web' | 'agent') => {
    const filter = { script: 'decideBy(() => undefined)', facts: undefined };
    const guest = await window.openGuest({ partition: 'persist:guests', filter });
    guest.place(inFront(place));
    await guest.load(`${site.origin}/${place}`);
    return guest;
  };
  const agent = await openGuest('agent');
  agent.setAgentClipboard(createSeparateClipboard(assert.ifError));
  const devTools = await agent.openDevTools();
  const web = await openGuest('web');

  const click = async (place: Place) => {
    const [x, y] = CORNERS[place];
    const mouse = { x: x + 20, y: y + 10, button: 'left', clickCount: 1 };
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await outer.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
  };
  const touch = async (place: Place, distance: number) => {
    const [x, y] = CORNERS[place];
    // Next to the text field, unless that is tapped.
    const start = { x: x + (distance === 0 ? 20 : 250), y: y + (distance === 0 ? 10 : 90) };
    const send = (type: string, touchPoints: readonly object[]) =>
      outer.send('Input.dispatchTouchEvent', { type, touchPoints });
    await send('touchStart', [start]);
    for (let moved = 0; moved < distance; moved += 10)
      await send('touchMove', [{ ...start, y: start.y - moved }]);
    await send('touchEnd', []);
  };
  const run = async (step: Step) => {
    if (step === 'agent types') await agent.press(KEY);
    else if (step === 'agent presses Tab') {
      await agent.press(TAB);
      // In another page, the key would move the user's focus.
      const expression = 'document.activeElement.localName';
      await eventually(async () => {
        const { result } = Object(await devTools.send('Runtime.evaluate', { expression }));
        return result.value === 'input';
      });
    } else if (step === 'agent clicks') {
      const mouse = { x: 20, y: 10, button: 'left', clickCount: 1 };
      await devTools.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
      await devTools.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
    } else if (step === 'click web while the agent types')
      await agent.press(KEY, () => click('web'));
    else if (step === 'hide web') web.place(undefined);
    else if (step === 'cover web') web.place({ ...inFront('web'), ignoresClicks: true });
    else if (step === 'close web') {
      web.close();
      // The browser never responds to a text that it sends to a closing page.
      await eventually(() => web.destroyed);
    } else {
      const [action, place] = parseUserStep(step);
      if (action === 'click') await click(place);
      else await touch(place, action === 'scroll' ? 80 : 0);
    }
  };
  /** Types until the text arrives there, because the focus needs a moment to move. */
  const lands = (receiver: Place, prepare = async () => {}) =>
    eventually(async () => {
      await prepare();
      const { length } = site.requests;
      await outer.send('Input.insertText', { text: 'u' });
      await sleep(100);
      return site.requests.slice(length).join() === `/typed/${receiver}`;
    });

  for (const place of ['own', 'agent', 'web', 'frame', 'inner'] as const) {
    // A view that has just opened receives no clicks yet.
    await lands(place, () => click(place));
  }
  await t.test('click own, hide agent, press Tab', async () => {
    agent.place(undefined);
    for (const place of ['web', 'own'] as const) await lands(place, () => click(place));
    const pressTab = async () => {
      const tab = { key: 'Tab', code: 'Tab', windowsVirtualKeyCode: 9 };
      await outer.send('Input.dispatchKeyEvent', { ...tab, type: 'keyDown' });
      await outer.send('Input.dispatchKeyEvent', { ...tab, type: 'keyUp' });
    };
    await pressTab();
    await lands('web');
    const isAtButton = async () =>
      (await outer.evaluate('document.activeElement.localName')) === 'button';
    // This leads through the frames.
    await eventually(async () => {
      await pressTab();
      return isAtButton();
    });
    await agent.press(KEY);
    assert.ok(await isAtButton());
    await lands('own', pressTab);
    agent.place(inFront('agent'));
  });
  await t.test('agent leaves a page with a frame, click own, agent clicks', async () => {
    await agent.load(`${site.origin}/frame`);
    // The process of the other site counts its documents from the start, so one gets the frame's ID.
    const otherSite = site.origin.replace('127.0.0.1', 'localhost');
    for (let count = 0; count < 3; count += 1) await agent.load(`${otherSite}/agent`);
    await lands('own', () => click('own'));
    await run('agent clicks');
    await lands('own');
  });
  for (const [steps, receiver] of CASES) {
    for (const step of steps) await run(step);
    await t.test(steps.join(', '), () => lands(receiver));
    if (!steps.includes('hide web') && !steps.includes('cover web')) continue;
    web.place(inFront('web'));
    // Until the view has appeared, clicks go to the page behind it.
    for (const place of ['web', 'own'] as const) await lands(place, () => click(place));
  }
});
