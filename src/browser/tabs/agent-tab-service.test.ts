import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { eventually } from '../../../tests/support/until.ts';
import type { PagePush, RequestSender } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import type { CdpTransport, SiteRule, SiteTier } from '../../page-automation/index.ts';
import { createAgentClipboards, decideSiteAccess } from '../../page-automation/index.ts';
import type { Guest } from '../../platform/index.ts';
import type { AgentLeaseHooks } from '../guests/browser-guests.ts';
import { AgentTabService, type AgentTabServiceOptions } from './agent-tab-service.ts';
import { createAgentWindowNotice } from './desktop-agent-tabs.ts';
import type { AgentTabOpen } from './page-api.ts';

/** Creates a fake document of the agent's page, which calls `attach` for each tab to open. */
function hostingDocument(attach: (tab: AgentTabOpen) => void) {
  const gone = createSignal<[]>(assert.ifError);
  const pushed: unknown[] = [];
  const document: RequestSender = {
    address: 'http://127.0.0.1/',
    push({ channel }: PagePush<readonly unknown[]>, ...[value]: readonly unknown[]) {
      const name = channel.replace('ravk-desktop:agent-browser-', '');
      pushed.push(name === 'lock' ? value : name);
      if (name === 'open') attach(value as AgentTabOpen);
    },
    createFileUrl: () => '',
    onGone: gone.subscribe,
  };
  return { document, pushed, leave: gone.emit };
}

/**
 * Creates a fake guest. It loads every address at once, except "http://slow.test/", which never
 * loads.
 */
function scriptedGuest() {
  const [closed, crashed, changed, navigated] = Array.from({ length: 4 }, () =>
    createSignal<[]>(assert.ifError),
  );
  assert.ok(closed && crashed && changed && navigated);
  let destroyed = false;
  const loads: string[] = [];
  const drivers: string[] = [];
  const guest = {
    address: '',
    title: '',
    loading: false,
    get destroyed() {
      return destroyed;
    },
    async load(address: string) {
      loads.push(address);
      if (address === 'http://slow.test/') {
        await new Promise((_resolve, reject) => crashed.subscribe(() => reject(new Error('gone'))));
      }
      guest.address = address;
      navigated.emit();
    },
    close() {
      destroyed = true;
      closed.emit();
    },
    untilPause: async () => {},
    setAgentClipboard: (clipboard?: object) => drivers.push(clipboard ? 'agent' : 'user'),
    onRefused: () => () => {},
    onNewWindow: () => () => {},
    onBlockedAction: () => () => {},
    onClosed: closed.subscribe,
    onCrashed: crashed.subscribe,
    onChanged: changed.subscribe,
    onNavigated: navigated.subscribe,
  };
  return { guest: guest as unknown as Guest, loads, drivers, crash: crashed.emit };
}

interface StartOptions {
  readonly rules?: Readonly<Record<string, SiteTier>>;
  readonly options?: Partial<AgentTabServiceOptions>;
  /** True if the document never shows a web view. */
  readonly showsNoTabs?: boolean;
}

function start({ rules = {}, options = {}, showsNoTabs = false }: StartOptions = {}) {
  const tabs = new Map<string, ReturnType<typeof scriptedGuest>>();
  const hooks = new Map<string, AgentLeaseHooks | undefined>();
  const bound = new Map<string, PromiseWithResolvers<Guest>>();
  const logLines: string[] = [];
  const siteRules = Object.entries(rules).map(
    ([pattern, tier]): SiteRule => ({
      pattern,
      tier,
      source: { kind: 'manual', at: 0 },
      updatedAt: 0,
    }),
  );
  const fileDialogs: string[] = [];
  const cdp: CdpTransport = {
    targets: async () => [{ targetId: 'page', url: '', title: '' }],
    isAttached: () => true,
    attach: async () => {},
    detach: async () => {},
    async send(_target, method, parameters) {
      if (method === 'Page.setInterceptFileChooserDialog') {
        fileDialogs.push(Object(parameters).enabled ? 'none' : 'shown');
      }
      return {};
    },
    subscribe: () => () => {},
  };
  const service = new AgentTabService({
    clipboards: createAgentClipboards(() => {}),
    guests: {
      async acquire(_document, key, hook) {
        const lease = `${key} ${bound.size}`;
        bound.set(lease, Promise.withResolvers());
        hooks.set(lease, hook);
        return { lease, partition: `of ${key}` };
      },
      guestOf: async (lease) => {
        const guest = bound.get(lease)?.promise;
        assert.ok(guest);
        return guest;
      },
      release: async (_document, lease) => tabs.get(String(lease))?.guest.close(),
    },
    siteRules: { decide: async (host, access) => decideSiteAccess(siteRules, host, access) },
    protectedUrls: () => [],
    log: (line) => void logLines.push(line),
    cdpTransport: () => cdp,
    limits: { attachTimeoutMs: 40, settleMs: 0 },
    ...options,
  });
  const page = hostingDocument(({ lease }) => {
    if (showsNoTabs) return;
    const tab = scriptedGuest();
    tabs.set(lease, tab);
    bound.get(lease)?.resolve(tab.guest);
  });
  const latest = () => {
    const [lease, tab] = [...tabs].at(-1) ?? [];
    assert.ok(lease !== undefined && tab);
    return { ...tab, lease, hooks: hooks.get(lease) };
  };
  /** Returns the result, or the code or message of the error. */
  async function run(
    action: string,
    args: Readonly<Record<string, unknown>> = {},
    {
      sessionId = 's1',
      workspaceKey = 'cwd:/work',
      signal = new AbortController().signal,
    }: { sessionId?: string; workspaceKey?: string; signal?: AbortSignal } = {},
  ) {
    return service
      .handle({ sessionId, workspaceKey, action, args }, signal)
      .catch((error) => error.code ?? error.message);
  }
  const open = (url = 'http://shop.test/', session = {}) => run('navigate', { url }, session);
  return { service, page, run, open, latest, logLines, tabs, fileDialogs };
}

test('limits the number of sessions with a tab', async () => {
  const { service, page, open } = start();
  assert.equal(await open(), 'unavailable');
  service.attachHost(page.document);
  const together = await Promise.all(
    ['a', 'b', 'c', 'd'].map((sessionId) => open('http://shop.test/', { sessionId })),
  );
  assert.deepEqual(together, [
    ...Array(3).fill({ url: 'http://shop.test/', title: '' }),
    'tab-limit',
  ]);
  await service.lifecycle({ event: 'turn-ended', sessionId: 'a' });
  assert.equal(service.tabCount(), 3);
  await service.lifecycle({ event: 'session-ended', sessionId: 'a' });
  assert.notEqual(await open('http://shop.test/', { sessionId: 'd' }), 'tab-limit');
  await service.harnessChanged('ready');
  assert.equal(service.tabCount(), 3);
  await service.harnessChanged('stopping');
  assert.equal(service.tabCount(), 0);
});

test('reports a lost tab once, then opens a new one', async () => {
  const { service, page, open, run, latest } = start();
  service.attachHost(page.document);
  const losses: readonly (() => unknown)[] = [
    () => latest().crash(),
    () => latest().guest.close(),
    () => service.closeSession('s1'),
    () => {
      page.leave();
      service.attachHost(page.document);
    },
  ];
  for (const lose of losses) {
    assert.deepEqual(await open(), { url: 'http://shop.test/', title: '' });
    await lose();
    assert.equal(await run('wait_for', { time: 0 }), 'tab-crashed', String(lose));
  }
  await open();
  assert.equal(await open('http://shop.test/', { workspaceKey: 'cwd:/play' }), 'tab-crashed');
  await open('http://shop.test/', { workspaceKey: 'cwd:/play' });
  assert.match(latest().lease, /^cwd:\/play/);

  // The pending request has reported the loss, so the next one does not.
  const slow = open('http://slow.test/', { workspaceKey: 'cwd:/play' });
  await eventually(() => latest().loads.includes('http://slow.test/'));
  latest().crash();
  assert.equal(await slow, 'tab-crashed');
  assert.notEqual(await open(), 'tab-crashed');

  // If the pending request was cancelled, the next one reports the loss.
  const leaving = new AbortController();
  const unheard = open('http://slow.test/', { signal: leaving.signal });
  await eventually(() => latest().loads.includes('http://slow.test/'));
  leaving.abort(new Error('The user left.'));
  latest().crash();
  await unheard;
  assert.equal(await open(), 'tab-crashed');
});

test('gives up a tab that the document does not show in time', async () => {
  const { service, page, open } = start({ showsNoTabs: true });
  service.attachHost(page.document);
  assert.equal(await open(), 'unavailable');
  assert.deepEqual([page.pushed, service.tabCount()], [['open', 'close'], 0]);
});

test('runs the requests of a session one after another, except cancelled ones', async () => {
  const { service, page, open, run, latest } = start();
  service.attachHost(page.document);
  const cancelling = new AbortController();
  const first = open('http://nowhere/');
  const second = open('http://cancelled.test/', { signal: cancelling.signal });
  const third = run('unknown');
  const fourth = open('http://shop.test/');
  cancelling.abort(new Error('The user left.'));
  assert.equal(await third, 'bad-request');
  assert.equal(await second, 'The user left.');
  await Promise.all([first, fourth]);
  assert.deepEqual(latest().loads, ['http://nowhere/', 'http://shop.test/']);
  assert.equal(await run('toString'), 'bad-request');
});

test("refuses addresses by the app's rules and the user's rules, also after a redirect", async () => {
  const { service, page, open, run, latest } = start({
    rules: { 'blocked.test': 'block', 'read.test': 'read' },
  });
  service.attachHost(page.document);
  assert.equal(await run('handoff', { reason: 'login' }), 'bad-request');
  assert.equal(await open('http://localhost:1/'), 'blocked-url');
  assert.equal(await open('http://blocked.test/'), 'site-blocked');
  for (const address of ['', 'shop.test/form', 'shop.test:8080/form']) {
    assert.equal(await open(address), 'bad-request', address);
  }
  assert.deepEqual(latest().loads, []);
  assert.deepEqual(await run('wait_for', { time: 0 }), { url: 'about:blank', title: '' });

  const { guest, hooks } = latest();
  guest.load = async () => {
    hooks?.onNavigationBlocked('loopback', 'http://localhost/', true);
    throw new Error('refused');
  };
  assert.equal(await open('http://moves.test/'), 'blocked-url');
  guest.load = async () => {
    Object.assign(guest, { address: 'http://blocked.test/' });
  };
  assert.equal(await open('http://moves.test/'), 'site-blocked');
  assert.equal(await run('wait_for', { time: 0 }), 'site-blocked');
  Object.assign(guest, { address: 'http://read.test/' });
  assert.deepEqual(await run('wait_for', { time: 0 }), { url: 'http://read.test/', title: '' });
  assert.equal(await run('click', { ref: 'e1' }), 'site-read-only');
  Object.assign(guest, { address: 'http://moved.test/' });
  const risky = { ref: 'e1', values: ['a'], highRisk: true };
  assert.equal(await run('select_option', risky), 'confirmation-required');
  const agreed = { ...risky, expectHost: 'shop.test' };
  assert.equal(
    await run('select_option', agreed),
    'stale-ref',
    'reports first that the page has changed',
  );
  guest.load = async () => {
    throw Object.assign(new Error(), { code: 'ERR_NAME_NOT_RESOLVED' });
  };
  assert.equal(await open('http://moves.test/'), 'navigation-failed');
});

test('lets the agent wait while the user has the tab, then continue on their page', async (t: TestContext) => {
  const notifications: unknown[] = [];
  let focused = true;
  const { service, page, open, run, latest, logLines, fileDialogs } = start({
    options: {
      windowFocused: () => focused,
      notifyHandoff(handoff) {
        notifications.push(handoff);
        throw new Error('No notice can be shown.');
      },
    },
  });
  service.attachHost(page.document);
  await open();
  const { lease, guest } = latest();
  const { document } = page;
  page.pushed.length = 0;
  assert.equal(service.takeOver(document, 'another'), false);
  assert.equal(service.takeOver(hostingDocument(() => {}).document, lease), false);
  assert.deepEqual(
    [service.takeOver(document, lease), service.takeOver(document, lease)],
    [true, true],
  );
  const cancelling = new AbortController();
  const cancelled = run('wait_for', { time: 0 }, { signal: cancelling.signal });
  const waiting = run('wait_for', { time: 0 });
  setImmediate(() => cancelling.abort());
  assert.equal(await cancelled, 'handoff-cancelled');
  Object.assign(guest, { address: 'http://shop.test/paid' });
  service.giveBack(document, lease);
  assert.deepEqual(await waiting, { url: 'http://shop.test/paid', title: '' });
  assert.deepEqual(page.pushed, [
    { lease, holder: 'user' },
    { lease, holder: 'agent' },
  ]);
  assert.deepEqual(fileDialogs, ['none', 'shown', 'none']);
  assert.deepEqual(latest().drivers, ['agent', 'user', 'agent']);

  await t.test('waits for a user who types on the page and then takes it over', async () => {
    const untilPause = async () => void service.takeOver(document, lease);
    Object.assign(guest, { untilPause });
    const click = run('click', { ref: 'e1' });
    assert.equal(await Promise.race([click, sleep(20, 'waits')]), 'waits');
    service.giveBack(document, lease);
    assert.equal(await click, 'stale-ref');
  });

  await t.test('asks the user for a handoff', async () => {
    page.pushed.length = 0;
    focused = false;
    assert.equal(await run('handoff', { reason: 'payment' }), 'bad-request');
    const details = `  ${'x'.repeat(400)}`;
    const handedOver = run('handoff', { reason: 'captcha', details });
    await eventually(() => page.pushed.length === 1);
    const handoff = { reason: 'captcha', details: 'x'.repeat(300) };
    assert.deepEqual(page.pushed, [{ lease, holder: 'user', handoff }]);
    assert.deepEqual(notifications, [{ sessionId: 's1', reason: 'captcha' }]);
    service.giveBack(document, lease);
    assert.deepEqual(await handedOver, { url: 'http://shop.test/paid', title: '' });
    assert.match(logLines.join('\n'), /handed the agent tab back; session=s1 reason=captcha/);
  });

  await t.test('returns the tab to its previous holder when a handoff is cancelled', async () => {
    for (const holder of ['agent', 'user']) {
      if (holder === 'user') service.takeOver(document, lease);
      const signal = AbortSignal.timeout(20);
      assert.equal(await run('handoff', { reason: 'login' }, { signal }), 'handoff-cancelled');
      assert.deepEqual(page.pushed.at(-1), { lease, holder });
    }
    const waiting = run('wait_for', { time: 0 });
    setImmediate(() => void service.closeSession('s1'));
    assert.equal(await waiting, 'tab-crashed');
  });
});

test('repeats the notification about a hidden window only after a while', () => {
  const results = [false, true, true];
  let time = 0;
  const run = createAgentWindowNotice(
    () => results.shift() ?? false,
    () => time,
  );
  const leftAt = [0, 1, 30_000, 30_001].map((now) => {
    time = now;
    run();
    return results.length;
  });
  assert.deepEqual(leftAt, [2, 1, 1, 0]);
});
