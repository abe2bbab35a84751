import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { decideSiteAccess, type SiteRule } from '../../page-automation/index.ts';
import { ChromeBridgeRequestError } from '../connection.ts';
import { ChromeOperations } from '../session/operations.ts';
import { createChromeTabs } from '../tabs/chrome-tabs.ts';
import { createTabClaims } from '../tabs/tab-claims.ts';
import { createTestConnection, NO_SECRETS, type RequestAnswers } from '../test-connection.ts';
import { ChromeExecutor } from './executor.ts';
import type { ChromeToolName } from './tool-set.ts';

interface ShownTab {
  tabId: number;
  url: string;
  title: string;
}

const RULES: readonly SiteRule[] = [
  { pattern: 'secret.test', tier: 'block', source: { kind: 'manual', at: 1 }, updatedAt: 1 },
];

/** Creates the tools of one session, with a fake Chrome whose pages load at once. */
function createTestExecutor(answers: RequestAnswers = {}) {
  const tabs: ShownTab[] = [];
  const redirects = new Map<string, string>();
  const log: string[] = [];
  const shown = (tabId: unknown) => {
    const tab = tabs.find((each) => each.tabId === tabId);
    if (!tab) throw new ChromeBridgeRequestError('tab-gone');
    return tab;
  };
  const link = createTestConnection({
    'session.tabs': () => ({ tabs }),
    'tabs.create': () => {
      const tab = { tabId: tabs.length + 1, url: 'about:blank', title: '' };
      tabs.push(tab);
      return tab;
    },
    'tabs.close': ({ tabId }) => void tabs.splice(tabs.indexOf(shown(tabId)), 1),
    'Page.navigate': ({ tabId, params }) => {
      const { url } = Object(params);
      Object.assign(shown(tabId), { url: redirects.get(url) ?? url, title: 'A page' });
      return {};
    },
    'Page.getFrameTree': () => ({ frameTree: { frame: { id: 'f', loaderId: 'l' } } }),
    'Page.createIsolatedWorld': () => ({ executionContextId: 1 }),
    'Runtime.callFunctionOn': ({ tabId }) => ({
      result: { ...NO_SECRETS.result, value: { ...shown(tabId), state: 'complete' } },
    }),
    'DOMSnapshot.captureSnapshot': () => NO_SECRETS.snapshot,
    'Accessibility.getFullAXTree': () => ({ nodes: [] }),
    ...answers,
  });
  const note = (line: string) => void log.push(line);
  const operations = new ChromeOperations({
    theme: () => 'light',
    locale: () => 'zh',
    reveal() {},
    log: note,
  });
  const chrome = createChromeTabs({
    protectedUrls: () => [],
    siteRules: { decide: async (host, access) => decideSiteAccess(RULES, host, access) },
    operations,
    log: note,
  });
  const unused = async () => assert.fail('Nobody asked for that.');
  const executor = new ChromeExecutor({
    ...chrome,
    operations,
    bridge: {
      current: () => (link.closed ? undefined : link),
      status: () => ({ state: 'host-missing', extensionId: '', extensionDirectory: '' }),
    },
    writes: { computer: unused, formInput: unused, fileUpload: unused },
    look: { choose: unused, describe: unused },
    log: note,
  });
  createTabClaims({ ...chrome.addresses, groups: chrome.groups, log: note }).watch(link);
  const never = new AbortController().signal;
  return {
    link,
    tabs,
    redirects,
    log,
    operations,
    run: (tool: ChromeToolName, values = {}, sessionId = 's', signal = never) =>
      executor.run(tool, values, { sessionId, automation: false, turn: 1 }, signal),
  };
}

/** The last of the commands that read a page, which are sent at the same time. */
const READS = 'debugger.send DOMSnapshot.captureSnapshot';
const refused = (code: string, words = /./) => ({ code, message: words });

test('a session has at most four tabs, and cannot use those of other sessions', async () => {
  const { run, link, tabs } = createTestExecutor();
  await assert.rejects(run('read_page'), refused('no-tab'));
  for (let count = 1; count <= 4; count += 1) await run('tabs_create');
  await assert.rejects(run('tabs_create'), refused('tab-limit'));
  assert.deepEqual(await run('tabs_close', { tabId: 2 }), { closed: 2, remaining: 3 });
  await assert.rejects(run('get_page_text', { tabId: 2 }), refused('not-in-group'));
  await assert.rejects(run('get_page_text', { tabId: '1' }), refused('bad-request'));

  link.emit('tabs.refused', { tabId: 9, sessionId: 's', code: 'sidebar-owned' });
  await assert.rejects(run('get_page_text', { tabId: 9 }), refused('sidebar-owned', /tab 9/));

  // The user has moved the tab out of the group, so it is missing in the next list.
  await run('navigate', { url: 'https://shop.test/', tabId: 1 });
  tabs.splice(0, 1);
  link.emit('tabs.ungrouped', { tabId: 1, sessionId: 's' });
  await setImmediate();
  assert.equal(link.requests.at(-1), 'debugger.detach');
  await assert.rejects(run('navigate', { url: 'back', tabId: 1 }), refused('not-in-group'));
});

test('accepts a tab that the user adds, unless its site is blocked or there are too many tabs', async () => {
  const refusals: unknown[] = [];
  const { run, link, tabs } = createTestExecutor({
    'tabs.refuse': (refusal) => void refusals.push(refusal),
  });
  const bring = async (tabId: number, url: string) => {
    tabs.push({ tabId, url, title: '' });
    link.emit('tabs.grouped', { tabId, sessionId: 's', url });
    await setImmediate();
  };
  await bring(1, 'about:blank');
  await bring(2, 'https://secret.test/account');
  await bring(3, 'https://shop.test/');
  await bring(4, '');
  assert.deepEqual(refusals, [
    { tabId: 2, sessionId: 's', code: 'site-blocked', host: 'secret.test' },
  ]);
  await bring(5, 'https://shop.test/');
  assert.deepEqual(refusals.at(-1), { tabId: 5, sessionId: 's', code: 'tab-limit', limit: 4 });
  // A tab that was opened by the agent's own click is reported in the same way.
  const { notes } = Object(await run('find', { query: 'pay', tabId: 3 }));
  assert.match(String(notes), /It is tab 3:.*handed back to the user: you already have 4 tabs/);
});

test('stops using a tab that the user takes back during a call', async () => {
  const { run, link } = createTestExecutor({
    async 'Accessibility.enable'() {
      link.emit('tabs.ungrouped', { tabId: 1, sessionId: 's' });
      await setImmediate();
    },
  });
  await run('tabs_create');
  await assert.rejects(run('find', { query: 'pay' }), refused('not-in-group'));
  assert.equal(link.requests.at(-1), 'debugger.detach');
});

test('leaves forbidden pages, even after a redirect', async () => {
  const { run, link, tabs, redirects } = createTestExecutor();
  await assert.rejects(run('tabs_create', { url: 'http://localhost/' }), refused('blocked-url'));
  await assert.rejects(run('tabs_create', { url: 'https://secret.test' }), refused('site-blocked'));
  assert.equal(tabs.length, 0);

  redirects.set('https://shop.test/', 'https://secret.test/account');
  await assert.rejects(run('navigate', { url: 'https://shop.test/' }), refused('site-blocked'));
  assert.equal(tabs[0]?.url, 'about:blank');

  // The user has opened this page.
  Object.assign(tabs[0] ?? {}, { url: 'https://secret.test/account', title: 'My account' });
  const context = JSON.stringify(await run('tabs_context'));
  assert.match(context, /"blocked":true/);
  assert.doesNotMatch(context, /secret\.test|My account/);
  const before = link.requests.length;
  await assert.rejects(run('read_page'), refused('site-blocked'));
  assert.deepEqual(link.requests.slice(before), ['session.tabs']);
});

test('"back" waits for the previous page', async () => {
  let index = 1;
  const entries = [
    { id: 10, url: 'https://shop.test/' },
    { id: 11, url: 'https://shop.test/cart' },
  ];
  const { run, tabs } = createTestExecutor({
    'Page.getNavigationHistory': () => ({ currentIndex: index, entries }),
    'Page.navigateToHistoryEntry': () => {
      setTimeout(() => {
        index = 0;
        Object.assign(tabs[0] ?? {}, { url: 'https://shop.test/', title: 'Shop' });
      }, 20);
      return {};
    },
  });
  await run('navigate', { url: 'https://shop.test/cart' });
  assert.deepEqual(await run('navigate', { url: 'back' }), {
    tabId: 1,
    url: 'https://shop.test/',
    title: 'Shop',
  });
  assert.match(Object(await run('navigate', { url: 'back' })).note, /no previous page/);
});

test('the agent is told when it could not leave a page', async () => {
  const { run } = createTestExecutor({
    'Page.navigate': () => ({ errorText: 'net::ERR_ABORTED' }),
  });
  await run('tabs_create');
  assert.match(
    Object(await run('navigate', { url: 'https://shop.test/' })).note,
    /unsaved changes/,
  );
});

test('runs the calls of one session in order, and those of several sessions at the same time', async () => {
  const held = Promise.withResolvers<object>();
  const { run, link } = createTestExecutor({
    'Accessibility.getFullAXTree': () => held.promise,
  });
  await run('tabs_create');
  const first = run('find', { query: 'pay' });
  while (!link.requests.includes(READS)) await setImmediate();
  const leaving = new AbortController();
  const left = run('tabs_context', {}, 's', leaving.signal);
  const second = run('tabs_context');
  await run('tabs_context', {}, 'other');
  leaving.abort(new Error('left'));
  const before = link.requests.length;
  held.resolve({ nodes: [] });
  await first;
  await assert.rejects(left, /cancelled/);
  await second;
  const lists = link.requests.slice(before).filter((request) => request === 'session.tabs');
  assert.equal(lists.length, 1);
});

test('a call ends when the user stops it, after its timeout, and when Chrome disconnects', async (t) => {
  const silent: RequestAnswers = { 'Accessibility.getFullAXTree': () => new Promise(() => {}) };
  const begun = async (context: TestContext) => {
    const work = createTestExecutor(silent);
    await work.run('tabs_create');
    context.mock.timers.enable({ apis: ['setTimeout'] });
    const call = work.run('find', { query: 'pay' });
    call.catch(() => {});
    while (!work.link.requests.includes(READS)) {
      await setImmediate();
    }
    return { ...work, call };
  };

  await t.test('stopped', async (t) => {
    const { call, operations, link } = await begun(t);
    operations.stop('s');
    await assert.rejects(call, refused('user-stopped'));
    assert.equal(link.requests.at(-1), 'debugger.detach');
  });

  await t.test('cancelled on Chrome’s debugging bar', async (t) => {
    const { call, link, run, tabs } = await begun(t);
    link.emit('debugger.detached', { tabId: 1, reason: 'canceled_by_user' });
    await assert.rejects(call, refused('user-reclaimed'));
    assert.equal(link.requests.at(-1), 'session.release');
    tabs.length = 0;
    await assert.rejects(run('tabs_context'), refused('user-reclaimed'));
  });

  await t.test('silent', async (t) => {
    const { call } = await begun(t);
    t.mock.timers.tick(15_000);
    await assert.rejects(call, refused('timeout', /did not respond/));
  });

  await t.test('waiting for the user to answer a dialog', async (t) => {
    const { call, link, operations, run } = await begun(t);
    operations.pause('s', 'user-input');
    const method = 'Page.javascriptDialogOpening';
    link.emit('debugger.event', { tabId: 1, method, params: { type: 'confirm', message: '?' } });
    assert.equal(link.requests.at(-1), READS);
    t.mock.timers.tick(15_000);
    await assert.rejects(call, refused('dialog-open'));
    // The user answers the dialog after the agent's turn, when nobody is told.
    operations.turnEnded('s');
    const next = run('find', { query: 'pay' });
    while (link.requests.at(-1) !== READS) await setImmediate();
    t.mock.timers.tick(15_000);
    await assert.rejects(next, refused('timeout'));
  });

  await t.test('disconnected', async (t) => {
    const { link, run } = await begun(t);
    link.close();
    await assert.rejects(
      run('tabs_context', {}, 'other'),
      refused('chrome-unavailable', /^\[host-missing\]/),
    );
  });
});

test('reuses an attachment that completes after its caller has cancelled', async (t) => {
  const late = Promise.withResolvers<object>();
  const { run, link } = createTestExecutor({
    'debugger.attach': () => late.promise,
    'Accessibility.getFullAXTree': () => ({ nodes: [] }),
  });
  await run('tabs_create');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const call = run('find', { query: 'pay' });
  while (!link.requests.includes('debugger.attach')) await setImmediate();
  t.mock.timers.tick(15_000);
  await assert.rejects(call, refused('timeout'));
  late.resolve({});
  await run('find', { query: 'pay' });
  assert.equal(link.requests.filter((method) => method === 'debugger.attach').length, 1);
});

test('after a hand-off, the agent continues in the same tab unless the user has closed it', async () => {
  const { run, operations, tabs } = createTestExecutor();
  await run('navigate', { url: 'https://shop.test/login' });
  const whileThePerson = async (acts: () => void) => {
    const call = run('request_handoff', { reason: 'login' });
    while (operations.paused().length === 0) await setImmediate();
    acts();
    operations.resume('s');
    return call;
  };
  const welcome = { url: 'https://shop.test/', title: 'Welcome' };
  const signsIn = () => Object.assign(tabs[0] ?? {}, welcome);
  assert.deepEqual(await whileThePerson(signsIn), { tabId: 1, ...welcome });
  const closesIt = () => tabs.splice(0, 1);
  await assert.rejects(whileThePerson(closesIt), refused('not-in-group'));
});
