import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { eventually } from '../../../tests/support/until.ts';
import type { PagePush, RequestSender } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import type { CdpTransport, SiteRule, SiteTier } from '../../page-automation/index.ts';
import { createAgentClipboards, decideSiteAccess } from '../../page-automation/index.ts';
import type { Guest } from '../../platform/index.ts';
import type { AgentLeaseHooks } from '../guests/browser-guests.ts';
import { AgentTabService, type AgentTabServiceOptions } from './agent-tab-service.ts';
import type { AgentTabOpen } from './channels.ts';
import { createAgentWindowNotice } from './desktop-agent-tabs.ts';

/** A document of the agent's page, which shows a web view for every tab unless it is slow. */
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

/** A tab's page: it shows whatever it is sent to, and stands still at "http://slow.test/". */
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
    setDriven: (clipboard?: object) => drivers.push(clipboard ? 'agent' : 'person'),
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

interface Setting {
  readonly rules?: Readonly<Record<string, SiteTier>>;
  readonly options?: Partial<AgentTabServiceOptions>;
  /** Shows no web view. */
  readonly isBlind?: boolean;
}

function start({ rules = {}, options = {}, isBlind = false }: Setting = {}) {
  const tabs = new Map<string, ReturnType<typeof scriptedGuest>>();
  const hooks = new Map<string, AgentLeaseHooks | undefined>();
  const bound = new Map<string, PromiseWithResolvers<Guest>>();
  const lines: string[] = [];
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
    log: (line) => void lines.push(line),
    cdpTransport: () => cdp,
    limits: { attachTimeoutMs: 40, settleMs: 0 },
    ...options,
  });
  const page = hostingDocument(({ lease }) => {
    if (isBlind) return;
    const tab = scriptedGuest();
    tabs.set(lease, tab);
    bound.get(lease)?.resolve(tab.guest);
  });
  const latest = () => {
    const [lease, tab] = [...tabs].at(-1) ?? [];
    assert.ok(lease !== undefined && tab);
    return { ...tab, lease, hooks: hooks.get(lease) };
  };
  /** The result, or the failure's code, else its text. */
  async function ask(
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
  const open = (url = 'http://shop.test/', whose = {}) => ask('navigate', { url }, whose);
  return { service, page, ask, open, latest, lines, tabs, fileDialogs };
}

test('three sessions have tabs at once, and a place comes free with an end', async () => {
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

test('what became of a lost tab is told once, and then there is a new one', async () => {
  const { service, page, open, ask, latest } = start();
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
    assert.equal(await ask('wait_for', { time: 0 }), 'tab-crashed', String(lose));
  }
  await open();
  assert.equal(await open('http://shop.test/', { workspaceKey: 'cwd:/play' }), 'tab-crashed');
  await open('http://shop.test/', { workspaceKey: 'cwd:/play' });
  assert.match(latest().lease, /^cwd:\/play/);

  // The request that was under way has told it.
  const slow = open('http://slow.test/', { workspaceKey: 'cwd:/play' });
  await eventually(() => latest().loads.includes('http://slow.test/'));
  latest().crash();
  assert.equal(await slow, 'tab-crashed');
  assert.notEqual(await open(), 'tab-crashed');

  // Unless nobody has heard it.
  const leaving = new AbortController();
  const unheard = open('http://slow.test/', { signal: leaving.signal });
  await eventually(() => latest().loads.includes('http://slow.test/'));
  leaving.abort(new Error('The person left.'));
  latest().crash();
  await unheard;
  assert.equal(await open(), 'tab-crashed');
});

test('a tab that nobody shows in time leaves nothing behind', async () => {
  const { service, page, open } = start({ isBlind: true });
  service.attachHost(page.document);
  assert.equal(await open(), 'unavailable');
  assert.deepEqual([page.pushed, service.tabCount()], [['open', 'close'], 0]);
});

test('the requests of a session run one after the other, unless they are cancelled', async () => {
  const { service, page, open, ask, latest } = start();
  service.attachHost(page.document);
  const cancelling = new AbortController();
  const first = open('http://nowhere/');
  const second = open('http://cancelled.test/', { signal: cancelling.signal });
  const third = ask('unknown');
  const fourth = open('http://shop.test/');
  cancelling.abort(new Error('The person left.'));
  assert.equal(await third, 'bad-request');
  assert.equal(await second, 'The person left.');
  await Promise.all([first, fourth]);
  assert.deepEqual(latest().loads, ['http://nowhere/', 'http://shop.test/']);
  assert.equal(await ask('toString'), 'bad-request');
});

test('an address is refused by the app, by the person, and where a page leads to one', async () => {
  const { service, page, open, ask, latest } = start({
    rules: { 'blocked.test': 'block', 'read.test': 'read' },
  });
  service.attachHost(page.document);
  assert.equal(await ask('handoff', { reason: 'login' }), 'bad-request');
  assert.equal(await open('http://localhost:1/'), 'blocked-url');
  assert.equal(await open('http://blocked.test/'), 'site-blocked');
  for (const address of ['', 'shop.test/form', 'shop.test:8080/form']) {
    assert.equal(await open(address), 'bad-request', address);
  }
  assert.deepEqual(latest().loads, []);
  assert.deepEqual(await ask('wait_for', { time: 0 }), { url: 'about:blank', title: '' });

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
  assert.equal(await ask('wait_for', { time: 0 }), 'site-blocked');
  Object.assign(guest, { address: 'http://read.test/' });
  assert.deepEqual(await ask('wait_for', { time: 0 }), { url: 'http://read.test/', title: '' });
  assert.equal(await ask('click', { ref: 'e1' }), 'site-read-only');
  Object.assign(guest, { address: 'http://moved.test/' });
  const risky = { ref: 'e1', values: ['a'], highRisk: true };
  assert.equal(await ask('select_option', risky), 'confirmation-required');
  const agreed = { ...risky, expectHost: 'shop.test' };
  assert.equal(await ask('select_option', agreed), 'stale-ref', 'told first that the page moved');
  guest.load = async () => {
    throw Object.assign(new Error(), { code: 'ERR_NAME_NOT_RESOLVED' });
  };
  assert.equal(await open('http://moves.test/'), 'navigation-failed');
});

test('while the person has the tab the agent waits, and goes on where they leave it', async (t: TestContext) => {
  const notices: unknown[] = [];
  let focused = true;
  const { service, page, open, ask, latest, lines, fileDialogs } = start({
    options: {
      windowFocused: () => focused,
      notifyHandoff(handoff) {
        notices.push(handoff);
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
  const cancelled = ask('wait_for', { time: 0 }, { signal: cancelling.signal });
  const waiting = ask('wait_for', { time: 0 });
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
  assert.deepEqual(latest().drivers, ['agent', 'person', 'agent']);

  await t.test('also when the agent itself asks for a person', async () => {
    page.pushed.length = 0;
    focused = false;
    assert.equal(await ask('handoff', { reason: 'payment' }), 'bad-request');
    const details = `  ${'x'.repeat(400)}`;
    const handedOver = ask('handoff', { reason: 'captcha', details });
    await eventually(() => page.pushed.length === 1);
    const handoff = { reason: 'captcha', details: 'x'.repeat(300) };
    assert.deepEqual(page.pushed, [{ lease, holder: 'user', handoff }]);
    assert.deepEqual(notices, [{ sessionId: 's1', reason: 'captcha' }]);
    service.giveBack(document, lease);
    assert.deepEqual(await handedOver, { url: 'http://shop.test/paid', title: '' });
    assert.match(lines.join('\n'), /handed the agent tab back; session=s1 reason=captcha/);
  });

  await t.test('and a cancelled wish leaves the tab to whoever had it', async () => {
    for (const holder of ['agent', 'user']) {
      if (holder === 'user') service.takeOver(document, lease);
      const signal = AbortSignal.timeout(20);
      assert.equal(await ask('handoff', { reason: 'login' }, { signal }), 'handoff-cancelled');
      assert.deepEqual(page.pushed.at(-1), { lease, holder });
    }
    const waiting = ask('wait_for', { time: 0 });
    setImmediate(() => void service.closeSession('s1'));
    assert.equal(await waiting, 'tab-crashed');
  });
});

test('a person is asked for a hidden window once in a while, as soon as they can be', () => {
  const answers = [false, true, true];
  let time = 0;
  const ask = createAgentWindowNotice(
    () => answers.shift() ?? false,
    () => time,
  );
  const leftAt = [0, 1, 30_000, 30_001].map((now) => {
    time = now;
    ask();
    return answers.length;
  });
  assert.deepEqual(leftAt, [2, 1, 1, 0]);
});
