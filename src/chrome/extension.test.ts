import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { withExtensionVersion } from '../../scripts/extension-version.ts';
import { until } from '../../tests/support/until.ts';
import type { ChromeSessionDisplay } from './display.ts';
import { chromeExtensionIds } from './link/extensions.ts';
import { parseChromeTabInfo, parseChromeTabList } from './tab-info.ts';
import { extensionIdOf, openDebugger, openTestChrome } from './test-chrome.ts';
import { createTestService } from './test-service.ts';
import type { ChromeToolName } from './tools/tool-set.ts';

/** A question ignores clicks for a moment after it has appeared. */
const SETTLED_MS = 800;
const MANIFEST = join(dirname(import.meta.dirname), 'chrome-extension', 'manifest.json');

test('the extension’s key matches the id that the app accepts', () => {
  const { key } = JSON.parse(readFileSync(MANIFEST, 'utf8'));
  assert.equal(extensionIdOf(Buffer.from(key, 'base64')), chromeExtensionIds.offline);
});

test('the extension gets another version whenever one of its files changes', () => {
  const manifest = { path: 'chrome-extension/manifest.json', contents: readFileSync(MANIFEST) };
  const versionWith = (code: string) => {
    const script = { path: 'chrome-extension/worker.js', contents: Buffer.from(code) };
    const [stamped] = withExtensionVersion([manifest, script]);
    return JSON.parse(String(stamped?.contents)).version;
  };
  assert.match(versionWith('old'), /^\d+\.\d+\.\d+\.\d+$/);
  assert.equal(versionWith('old'), versionWith('old'));
  assert.notEqual(versionWith('old'), versionWith('new'));
});

test('the extension serves the app’s requests in a real Chrome', async (t) => {
  const { app, startApp, chrome, extension } = await openTestChrome(t);
  let link = await app.connection();
  const session = { sessionId: 's', title: 'Buy tea' };
  const list = async () => parseChromeTabList(await link.request('session.tabs', session));
  const open = async () => {
    const wanted = { ...session, color: 'green' };
    const tab = parseChromeTabInfo(await link.request('tabs.create', wanted));
    assert.ok(tab);
    return tab.tabId;
  };
  await chrome.opens('http://shop.test/form');
  const user = chrome.at('shop.test/form');
  await user.sees('Say hello');

  const tabId = await open();
  const page = openDebugger(link, tabId);
  await t.test('works in background tabs, and opens new ones in the background', async () => {
    await link.request('debugger.attach', { tabId });
    await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    await page.goTo('http://tea.test/windows');
    await page.click('a[target=_blank]');
    const tabs = await until('the second tab', async () => {
      const found = await list();
      return found.length === 2 && found;
    });
    await user.clicks('Greet');
    await user.sees('Hello,');
    // The user can switch to another tab meanwhile.
    await page.click('h1');
    await chrome.opens('http://shop.test/orders');
    await sleep(300);
    await chrome.at('shop.test/orders').sees('Orders');
    // A tab in the background can be brought to the front.
    const opened = tabs.find((tab) => tab.tabId !== tabId);
    await link.request('tabs.focus', { tabId: opened?.tabId });
    await sleep(300);
    assert.ok((await list()).some(({ active }) => active));
    // The agent may close tabs that it has opened. A page that asks whether to leave it does not
    // block other requests.
    await page.send('Page.enable');
    await page.see('onbeforeunload = (event) => event.preventDefault()');
    const closing = tabs.map((tab) => link.request('tabs.close', { tabId: tab.tabId }));
    assert.notDeepEqual(await list(), []);
    await until('the question', () =>
      page.send('Page.handleJavaScriptDialog', { accept: true }).then(
        () => true,
        () => false,
      ),
    );
    await Promise.all(closing);
    assert.deepEqual(await list(), []);
  });

  await t.test('cannot close tabs that the user has added', async () => {
    await open();
    await link.request('settings.open');
    const settings = chrome.at('permissions.html');
    await settings.sees('Orvane AI');
    const events: string[] = [];
    link.onEvent(({ name }) => events.push(name));
    const brought = await settings.evaluate(`(async () => {
      const [{ id }] = await chrome.tabs.query({ url: 'http://shop.test/*' });
      const [{ id: groupId }] = await chrome.tabGroups.query({ title: 'Buy tea' });
      await chrome.tabs.group({ tabIds: [id], groupId });
      return id;
    })()`);
    await until('word of it', () => events.includes('tabs.grouped'));
    await assert.rejects(link.request('tabs.close', { tabId: brought }), { code: 'user-tab' });
    await link.request('tabs.refuse', { ...session, tabId: brought, code: 'tab-limit', limit: 4 });
    assert.equal((await list()).length, 1);
    assert.equal(events.includes('tabs.ungrouped'), false);
    // Moving the group to another window changes nothing.
    const tabId = await open();
    await settings.evaluate(`(async () => {
      const [{ id }] = await chrome.tabGroups.query({ title: 'Buy tea' });
      const { id: windowId } = await chrome.windows.create({});
      await chrome.tabGroups.move(id, { windowId, index: -1 });
    })()`);
    assert.equal((await list()).length, 2);
    assert.equal(events.includes('tabs.ungrouped'), false);
    await link.request('tabs.close', { tabId });
  });

  await t.test('loads a discarded tab before the agent uses it', async () => {
    const tabId = await open();
    await link.request('debugger.attach', { tabId });
    await openDebugger(link, tabId).goTo('http://tea.test/form');
    await link.request('debugger.detach', { tabId });
    const settings = chrome.at('permissions.html');
    const { id } = Object(await settings.evaluate(`chrome.tabs.discard(${tabId})`));
    await link.request('debugger.attach', { tabId: id });
    assert.ok(Number(await openDebugger(link, id).see('innerWidth')) > 0);
    await link.request('tabs.close', { tabId: id });
  });

  await t.test(
    'refuses what the user’s website rules forbid, even if the app allows it',
    async () => {
      const [tab] = await list();
      assert.ok(tab);
      const { send, goTo, click, see } = openDebugger(link, tab.tabId);
      await link.request('debugger.attach', { tabId: tab.tabId });
      await goTo('http://bank.test/form');
      const settings = chrome.at('permissions.html');
      const rule = (site: string, tier: string) =>
        settings.evaluate(`
        document.querySelector('[name=site]').value = '${site}';
        document.querySelector('[name=tier]').value = '${tier}';
        document.querySelector('#add-site').requestSubmit();
      `);
      const changed = new Promise((resolve) => {
        link.onEvent(({ name }) => name === 'settings.changed' && resolve(undefined));
      });
      await rule('*.test', 'read');
      await changed;
      await assert.rejects(click('button'), { code: 'site-read-only' });
      assert.equal(await see('document.title'), 'Say hello');
      await rule('bank.test', 'block');
      await until('the block', async () => (await list())[0]?.blocked);
      await assert.rejects(see('document.title'), { code: 'site-blocked' });
      await send('Page.navigate', { url: 'http://tea.test/' });
      // While the tab still shows this page, the agent must not be told that the next one is
      // blocked.
      await until('the next page', () =>
        see('document.title').then(Boolean, ({ code }) => {
          assert.equal(code, 'page-leaving');
          return false;
        }),
      );
      await assert.rejects(send('Page.navigate', { url: 'http://bank.test/' }), {
        code: 'site-blocked',
      });
    },
  );

  await t.test('takes over the app’s rules once, and keeps the stricter ones', async () => {
    const ruleFor = (pattern: string, tier: string) => {
      const at = Date.now();
      return { pattern, tier, source: { kind: 'manual', at }, updatedAt: at };
    };
    const rules = [
      ruleFor('bank.test', 'operate'),
      ruleFor('*.test', 'block'),
      ruleFor('a.b', 'read'),
    ];
    // Together with the extension's own words, these are too many.
    const keywords = ['付款', ...Array.from({ length: 96 }, (_, index) => `Pay ${index}`)];
    const sent = { rules, keywords };
    const answer = Object(await link.request('settings.migrate', sent));
    assert.deepEqual(answer.counts, { added: 1, tightened: 1, keywordsAdded: 96 });
    assert.deepEqual(answer.settings.keywords.slice(0, 97), keywords);
    assert.equal(answer.settings.keywords.length, 100);
    assert.equal(answer.alreadyDone, false);
    assert.equal(Object(await link.request('settings.migrate', sent)).alreadyDone, true);
    const trusted = Object(
      await link.request('settings.trust', { host: 'bank.test', sessionId: 's' }),
    );
    assert.equal(trusted.rule.tier, 'block');
    assert.equal(trusted.migrated, true);
  });

  await t.test('reconnects after a restart of the app or of Chrome', async () => {
    const { profileId } = link.info;
    await app.stop();
    const again = await startApp();
    link = await again.connection();
    assert.equal((await list()).length, 1);
    await chrome.restart();
    await until('the end', () => link.closed);
    link = await again.connection();
    assert.equal(link.info.profileId, profileId);
    await assert.rejects(link.request('tabs.dance'), { code: 'unknown-method' });
    // After a sign-out, the next user's agent gets none of these tabs.
    const opened = await open();
    await link.request('session.release', {});
    assert.deepEqual(await list(), []);
    const { tabs } = Object(await link.request('tabs.list'));
    assert.ok(tabs.some((tab: { readonly tabId: number }) => tab.tabId === opened));
    await again.stop();
  });

  await t.test('is replaced in Chrome after an update of the app', async () => {
    const manifest = join(extension, 'manifest.json');
    const { extensionVersion } = link.info;
    writeFileSync(manifest, readFileSync(manifest, 'utf8').replace(extensionVersion, '1.1.2.3'));
    const updated = await startApp();
    t.after(updated.stop);
    assert.equal((await updated.connection()).info.extensionVersion, '1.1.2.3');
  });
});

test('shows the user what the agent does, and accepts only the user’s own answers', async (t) => {
  const { app, chrome } = await openTestChrome(t);
  const link = await app.connection();
  const told: string[] = [];
  link.onEvent(({ name, data }) => {
    const { action, answer, ownPress } = Object(data);
    const detail = action ?? answer ?? (ownPress ? 'own' : 'page');
    if (/^(display|confirm|user)/.test(name)) told.push(`${name} ${detail}`);
  });
  const wanted = { sessionId: 's', color: 'green' };
  const { tabId } = Object(await link.request('tabs.create', wanted));
  const page = openDebugger(link, tabId);
  await link.request('debugger.attach', { tabId });
  await page.goTo('http://shop.test/form');
  await link.request('tabs.focus', { tabId });
  const user = chrome.at('shop.test/form');
  const shows = (session: Partial<ChromeSessionDisplay>) => {
    const sessions = [{ sessionId: 's', tabId, state: 'running', steps: [], ...session }];
    return link.request('display.sync', { theme: 'light', locale: 'zh', sessions });
  };
  const asks = (id: string) =>
    shows({
      state: 'awaiting-confirm',
      confirm: {
        id,
        kind: 'site',
        action: 'type',
        host: 'shop.test',
        target: { role: 'textbox', name: 'Your name' },
        reasons: [],
        answers: ['allow-once', 'trust-site', 'deny'],
        input: 'A text that the agent types',
        rect: { x: 20, y: 200, width: 80, height: 20 },
        expiresAt: Date.now() + 90_000,
        text: { title: `要在「${id}」中输入吗？`, reasons: [] },
      },
    });
  const firstAnswer = async () =>
    Object(
      await user.evaluate(`(() => {
        const [tree] = globalThis[Symbol.for('closed trees')];
        const { x, y } = tree.querySelector('.answers button').getBoundingClientRect();
        return { x: x + 5, y: y + 5 };
      })()`),
    );
  const untilTold = (event: string) => until(event, () => told.includes(event));
  const taps = async (point: object) => {
    const touch = (type: string, touchPoints: readonly object[]) =>
      page.send('Input.dispatchTouchEvent', { type, touchPoints });
    await touch('touchStart', [point]);
    await touch('touchEnd', []);
  };

  await t.test(
    'the bar shows the current step, also on the next page, and has working buttons',
    async () => {
      await shows({ current: { tool: 'find', target: '茶' } });
      await user.sees('正在查找「茶」');
      await page.goTo('http://shop.test/form?next');
      await user.clicks('暂停');
      await untilTold('display.control pause');
      assert.equal(told.includes('user.input page'), false);
      await user.clicks('Greet');
      await untilTold('user.input page');
    },
  );

  await t.test(
    'reports the user’s input after the page was replaced, and from frames',
    async () => {
      const isHeard = async () => {
        told.length = 0;
        await until('word of it', async () => {
          await user.presses('b');
          return told.includes('user.input page');
        });
      };
      await page.see('document.write("<title>All new</title>")');
      await isHeard();
      await page.see('location.reload()');
      await user.sees('Say hello');
      await user.evaluate(`new Promise((onload) => {
      const src = 'http://bank.test/sign-in';
      document.body.append(Object.assign(document.createElement('iframe'), { src, onload }));
    }).then(() => document.querySelector('iframe').focus())`);
      await isHeard();
      await page.see('document.querySelector("iframe").remove()');
    },
  );

  await t.test(
    'a page that comes to the front gets no keys that were meant for another',
    async () => {
      await page.see(`{
      const field = document.querySelector('input');
      field.onkeydown = () => { field.value += 'b'; };
      field.focus();
    }`);
      const field = 'document.querySelector("input").value';
      /** Returns false if this computer was too busy to type without a pause. */
      const typesElsewhere = async () => {
        await chrome.opens('http://shop.test/orders');
        await sleep(300);
        let last = performance.now();
        let longestPause = 0;
        const typesAgain = async () => {
          await user.presses('b');
          longestPause = Math.max(longestPause, performance.now() - last);
          last = performance.now();
        };
        let isTyping = true;
        const typing = (async () => {
          while (isTyping) await typesAgain();
        })();
        await link.request('tabs.focus', { tabId });
        await page.see(`${field} = ''`);
        await sleep(SETTLED_MS);
        isTyping = false;
        await typing;
        // People who write also pause to think.
        await sleep(2000);
        await typesAgain();
        if (longestPause > 3500) return false;
        assert.equal(await page.see(field), '');
        return true;
      };
      await until('fast typing', typesElsewhere);
      // The user leaves the page, and comes back by themselves.
      await chrome.opens('http://shop.test/orders');
      await sleep(500);
      await link.request('settings.open');
      const tabs = chrome.at('permissions.html');
      await until('the settings to load', () =>
        tabs.evaluate('globalThis.chrome?.tabs !== undefined'),
      );
      await tabs.evaluate(`chrome.tabs.update(${tabId}, { active: true })`);
      await until('the keys to arrive', async () => {
        await user.presses('b');
        return (await page.see(field)) !== '';
      });
      await page.see(`${field} = ''`);
      // The user may be typing in the address bar, and a click of the agent takes the keyboard.
      await link.request('display.yield', { tabId, yielded: true });
      await page.click('input');
      await link.request('display.yield', { tabId, yielded: false });
      await user.presses('b');
      assert.equal(await page.see(field), '');
    },
  );

  await t.test('keeps lists and pickers closed when the agent clicks their fields', async () => {
    const html = '<p id=fields><select><option>Assam</select><input type=color></p>';
    await page.see(`document.body.insertAdjacentHTML('afterbegin', '${html}')`);
    for (const field of ['select', 'input']) {
      await link.request('display.yield', { tabId, yielded: true });
      await page.click(`#fields ${field}`);
      await link.request('display.yield', { tabId, yielded: false });
      await sleep(200);
      const isOpen = `document.querySelector('#fields ${field}').matches(':open')`;
      assert.equal(await page.see(`document.activeElement.localName + ${isOpen}`), `${field}false`);
    }
    await page.see('fields.remove()');
  });

  await t.test('answering a question keeps the focus in the page', async () => {
    await page.see('document.querySelector("input").focus()');
    await asks('Your name');
    await sleep(SETTLED_MS);
    await user.sees('要在「Your name」中输入吗？');
    // The page may have named its field after the text.
    await user.sees('A text that the agent types');
    await asks('A text that the agent types');
    const texts = async () => (await user.text()).split('A text that the agent types').length - 1;
    await until('the text below the title', async () => (await texts()) === 2);
    let pressedAt = 0;
    await until('the answer', async () => {
      await sleep(SETTLED_MS);
      const { x, y } = await firstAnswer();
      pressedAt = performance.now();
      await user.clicks('允许一次');
      // The second click of a double click.
      await page.press(x, y);
      return told.includes('confirm.answer allow-once');
    });
    // Until then, the agent's mouse would hit the element that catches a second click.
    await link.request('display.yield', { tabId, yielded: true });
    assert.ok(performance.now() - pressedAt >= 400);
    await link.request('display.yield', { tabId, yielded: false });
    assert.equal(await page.see('document.activeElement.name'), 'name');
  });

  await t.test('one click answers a question that the user could read', async () => {
    const pages = {
      busy: `setInterval(() => {
        for (const end = performance.now() + 200; performance.now() < end; );
      }, 250)`,
      scrolling: `(document.body.style.height = '99999px', setInterval(() => scrollBy(0, 5), 100))`,
      talkative: `(document.body.append(tip = Object.assign(document.createElement('p'), {
        popover: 'manual',
        textContent: 'Saved',
      })), setInterval(() => tip.togglePopover(), 300))`,
      'in full screen': 'document.body.requestFullscreen()',
    };
    for (const [name, activity] of Object.entries(pages)) {
      told.length = 0;
      const expression = `active = ${activity}`;
      await page.send('Runtime.evaluate', { expression, userGesture: true });
      await asks(name);
      await user.sees(`要在「${name}」中输入吗？`);
      await sleep(SETTLED_MS);
      await user.clicks('允许一次');
      await untilTold('confirm.answer allow-once');
      await page.see('clearInterval(active)');
    }
    await page.see('tip.remove(); document.body.style.height = ""');
  });

  await t.test('neither the agent nor the page can answer a question', async () => {
    told.length = 0;
    await asks('Next');
    await sleep(SETTLED_MS);
    await user.sees('要在「Next」中输入吗？');
    const { x, y } = await firstAnswer();
    await link.request('display.yield', { tabId, yielded: true });
    await page.press(x, y);
    await link.request('display.yield', { tabId, yielded: false });
    await page.see(`(() => {
      const host = document.querySelector('#orvane-ai-work');
      host.click();
      const lure = document.createElement('div');
      lure.id = 'lure';
      lure.popover = 'manual';
      lure.textContent = 'You have won!';
      lure.style = 'inset: 0; width: 100%; height: 100%; pointer-events: none; background: gold';
      document.body.append(lure);
      (function cover() {
        if (!lure.isConnected) return;
        lure.hidePopover();
        lure.showPopover();
        requestAnimationFrame(cover);
      })();
      new MutationObserver(([{ removedNodes: [ours] }]) => {
        if (ours && !ours.id) document.body.append(ours);
      }).observe(document.documentElement, { childList: true });
    })()`);
    // Chrome reports with a delay that something covers the question.
    await sleep(SETTLED_MS);
    await user.clicks('允许一次');
    await user.sees('网页内容遮挡了这个问题');
    await page.see('lure.remove()');
    await until('the question without the hint', async () => {
      return !(await user.text()).includes('网页内容遮挡了这个问题');
    });
    await page.see(`(() => {
      const host = document.querySelector('#orvane-ai-work');
      Object.assign(host, { hidden: true, inert: true, popover: null }).remove();
    })()`);
    await user.clicks('停止');
    await untilTold('display.control stop');
    assert.deepEqual(
      told.filter((event) => event.startsWith('confirm')),
      [],
    );
  });

  await t.test('the page cannot change or cover the words of a question', async () => {
    const looks = () =>
      user.evaluate(`(() => {
        const [tree] = globalThis[Symbol.for('closed trees')];
        const { color, backgroundColor, zoom } = getComputedStyle(tree.querySelector('.card'));
        const { width } = tree.querySelector('.title').getBoundingClientRect();
        return [color, backgroundColor, zoom, Math.round(width)].join();
      })()`);
    await asks('Same');
    await user.sees('要在「Same」中输入吗？');
    const own = await looks();
    const names = ['ground', 'raised', 'line', 'ink', 'muted', 'brand'];
    const rules = names.map((name) => `--${name}: gold !important`).join(';');
    await page.see(`document.head.insertAdjacentHTML('beforeend',
      '<style id=paint>#orvane-ai-work { ${rules} } html { zoom: 0.5 }</style>')`);
    await sleep(SETTLED_MS);
    assert.equal(await looks(), own);
    await page.see('paint.remove()');

    // During a transition, Chrome shows pictures of the page, which the page can style. They take no taps.
    told.length = 0;
    await page.see(`{
      document.head.insertAdjacentHTML('beforeend', \`<style id=paint>
        ::view-transition { background: gold; pointer-events: none }
        ::view-transition-group(root) { animation-duration: 60s; opacity: 0; pointer-events: none }
      </style>\`);
      transition = document.startViewTransition();
    }`);
    await sleep(SETTLED_MS);
    await taps(await firstAnswer());
    await sleep(SETTLED_MS);
    assert.equal(told.includes('confirm.answer allow-once'), false);
    await page.see('transition.skipTransition(); paint.remove()');
  });

  await t.test('accepts taps, and fits into a page that the user has enlarged', async () => {
    await link.request('settings.open');
    const zoom = (factor: number) =>
      chrome.at('permissions.html').evaluate(`(async () => {
        await chrome.tabs.setZoom(${tabId}, ${factor});
        await chrome.tabs.update(${tabId}, { active: true });
      })()`);
    await zoom(3);
    await page.see(`addEventListener('touchstart', (event) => event.preventDefault(), {
      capture: true,
      passive: false,
    })`);
    told.length = 0;
    await asks('A long name '.repeat(30));
    await user.sees('A long name');
    await until('the answer', async () => {
      await sleep(SETTLED_MS);
      await taps(await firstAnswer());
      return told.includes('confirm.answer allow-once');
    });
    await zoom(1);
  });

  await t.test(
    'ignores clicks on a question that the page has just uncovered or moved',
    async () => {
      await page.see(`{
      lure = document.createElement('div');
      lure.popover = 'manual';
      lure.style = 'inset: 0; width: 100%; height: 100%; pointer-events: none; background: gold';
      document.body.append(lure);
      cover = () => {
        lure.hidePopover();
        lure.showPopover();
        covering = requestAnimationFrame(cover);
      };
    }`);
      const tricks = {
        uncovered: ['cover()', 'cancelAnimationFrame(covering); lure.hidePopover()'],
        moved: ['', 'document.documentElement.style.zoom = 0.9'],
      };
      /** Returns false if this computer was too busy to click in time. */
      const clicksAfter = async (name: string, before: string, after: string) => {
        told.length = 0;
        await asks(name);
        await user.sees(`要在「${name}」中输入吗？`);
        await page.see(before);
        await sleep(SETTLED_MS);
        const answer = await firstAnswer();
        const start = performance.now();
        await page.see(after);
        // The question moves with the next frame.
        await sleep(100);
        await taps(answer);
        if (performance.now() - start > 350) return false;
        await sleep(SETTLED_MS);
        assert.equal(told.includes('confirm.answer allow-once'), false, name);
        await until('the answer', async () => {
          await user.clicks('允许一次');
          await sleep(SETTLED_MS);
          return told.includes('confirm.answer allow-once');
        });
        return true;
      };
      for (const [name, [before = '', after = '']] of Object.entries(tricks)) {
        let attempts = 0;
        await until(name, () => clicksAfter(`${name} ${++attempts}`, before, after));
      }

      await page.see('lure.remove()');
    },
  );

  await t.test('removes the overlay when the agent is done', async () => {
    await link.request('display.sync', { theme: 'light', locale: 'zh', sessions: [] });
    const isFree = () => page.see('!document.querySelector("#orvane-ai-work")');
    await until('the end', isFree);
    // Chrome restores the page from its cache.
    await page.see('history.back()');
    await until('the page before', () => page.see('location.search === ""'));
    assert.equal(await isFree(), true);
  });
});

test('acts in the page after the user has answered there', async (t) => {
  const { app, chrome } = await openTestChrome(t);
  const revealed: string[] = [];
  const service = createTestService({
    bridge: app.bridge,
    display: {
      theme: () => 'light',
      locale: () => 'zh',
      reveal: (sessionId) => void revealed.push(sessionId),
    },
  });
  await service.start();
  t.after(service.stop);
  const link = await app.connection();
  const { signal } = new AbortController();
  const caller = { sessionId: 's', automation: false, turn: 1 };
  const run = (tool: ChromeToolName, values: object) =>
    service.executor.run(tool, { ...values }, caller, signal);

  const user = chrome.at('shop.test/form');
  /** Clicks until the answer counts. A question ignores clicks for a moment after it has appeared. */
  const answers = async (label: string) => {
    const { id } = await until('the question', () => service.confirmBroker.state().pending[0]);
    await until('the answer', async () => {
      await sleep(SETTLED_MS);
      await user.clicks(label);
      await sleep(100);
      const [question] = service.confirmBroker.state().pending;
      return question?.id !== id || question.chosenInChrome !== undefined;
    });
  };

  await run('navigate', { url: 'http://shop.test/form' });
  const { snapshot } = Object(await run('read_page', {}));
  const refOf = (what: string) => new RegExp(`${what}.*\\[ref=(e\\d+)\\]`).exec(snapshot)?.[1];
  const clicking = run('computer', { action: 'left_click', ref: refOf('textbox') });
  await user.sees('要点击「Your name」吗？');
  // Chrome reports that the computer is in use, so nothing comes to the front by itself.
  const turnToTab = () =>
    link.request('tabs.focus', { tabId: service.operations.snapshot().sessions[0]?.tabId });
  await turnToTab();
  await answers('允许一次');
  await clicking;
  const typing = run('computer', { action: 'type', text: '小梅' });
  await user.sees('要在「Your name」中输入吗？');
  await answers('始终允许此网站');
  // A page can falsify the question, so this answer only counts in the app, which comes to the front.
  await user.sees('请在 Orvane AI 中确认你的回答');
  assert.deepEqual(revealed, ['s']);
  const [question] = service.confirmBroker.state().pending;
  assert.equal(question?.chosenInChrome, 'trust-site');
  await until('the answer', async () => {
    await sleep(1000);
    return service.confirmBroker.answer(question?.id, 'trust-site', 'desk').ok;
  });
  await typing;
  // The user has allowed this site.
  await run('computer', { action: 'left_click', ref: refOf('button') });
  await user.sees('Hello, 小梅');

  // The system's file dialog would cover whatever the user does.
  let isHeldBack = false;
  link.onEvent(({ data }) => {
    isHeldBack ||= Object(data).method === 'Page.fileChooserOpened';
  });
  await user.evaluate(`document.querySelector('button').onclick = () => {
    Object.assign(document.createElement('input'), { type: 'file' }).click();
  }`);
  await run('computer', { action: 'left_click', ref: refOf('button') });
  await until('the dialog to be held back', () => isHeldBack);

  // The user's next key would answer the dialog.
  await user.evaluate(`document.querySelector('button').onclick = () => {
    document.title = confirm('Delete it?') ? 'Deleted' : 'Kept';
  }`);
  const asked = Object(await run('computer', { action: 'left_click', ref: refOf('button') }));
  assert.equal(asked.title, 'Kept');
  assert.match(String(asked.notes), /"Delete it\?" in a dialog, which was answered with "Cancel"/);

  // In screenshots of a zoomed page, a pixel is a CSS pixel.
  await link.request('settings.open');
  const settings = chrome.at('permissions.html');
  await until('the settings to load', () => settings.evaluate('"tabs" in chrome'));
  await settings.evaluate(`(async () => {
    const [{ id }] = await chrome.tabs.query({ url: 'http://shop.test/*' });
    await chrome.tabs.setZoom(id, 1.5);
  })()`);
  const picture = Object(await run('computer', { action: 'screenshot' }));
  assert.equal(picture.width, picture.viewport.width);
  // The page scrolls although the tab is in the background.
  await user.evaluate('document.body.style.height = "5000px"');
  await run('computer', { action: 'scroll', scroll_direction: 'down' });
  await until('the page to scroll', async () => Number(await user.evaluate('scrollY')) > 0);

  // The app itself cannot look into a frame of another site.
  // A frame that has the focus before it has loaded may never receive keys.
  await user.evaluate(`new Promise((resolve) => {
    const frame = document.createElement('iframe');
    frame.style = 'position: fixed; top: 0; left: 0';
    frame.src = 'http://bank.test/sign-in';
    frame.onload = () => resolve();
    document.body.append(frame);
  })`);
  const type = async () => {
    await user.evaluate('document.querySelector("iframe").focus()');
    await run('computer', { action: 'key', text: 'Tab Tab x' });
  };
  await until('the field for the password', () =>
    type().then(
      () => false,
      (error) => error.code === 'password-field',
    ),
  );

  // Nothing is typed while another frame hangs.
  await user.evaluate(`(() => {
    const frame = document.createElement('iframe');
    frame.sandbox = 'allow-scripts';
    frame.srcdoc = '<script>for (;;);</script>';
    document.body.append(frame);
  })()`);
  await until('the frame to hang', () =>
    type().then(
      () => assert.fail('It was typed.'),
      ({ code }) => code === 'frame-silent',
    ),
  );

  const handedOver = run('request_handoff', { reason: 'login' });
  await turnToTab();
  await user.clicks('停止');
  await assert.rejects(handedOver, { code: 'user-stopped' });
  // The page has its own functions for printing and opening windows again.
  const isTheirs = '[print, open].every((own) => String(own).includes("native"))';
  await until('the page to be theirs', async () => (await user.evaluate(isTheirs)) === true);
  await assert.rejects(run('tabs_context', {}), { code: 'user-stopped' });
});
