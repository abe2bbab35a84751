import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageBridgeHost } from '../platform/platform.ts';
import { createPageGlobals } from './globals.ts';
import { createPageChannel } from './page-channel.ts';
import { createUpdateDialogRoute } from './updates/dialog-route.ts';

/** Returns the globals of a page with this address, and the requests that it sends. */
function openPage(address: string, answers: Readonly<Record<string, unknown>> = {}) {
  const requests: unknown[] = [];
  const pushed = new Map<string, (...values: readonly unknown[]) => void>();
  const host: PageBridgeHost = {
    address,
    arguments: [],
    initialData: [],
    request: async (channel, values) => {
      requests.push([channel, ...values]);
      const answer = answers[channel];
      if (answer instanceof Error) throw answer;
      return answer;
    },
    subscribe(channel, listener) {
      pushed.set(channel, listener);
      return () => {};
    },
    pathOf: async () => '',
  };
  const display = {
    route: createUpdateDialogRoute(() => {}),
    setDisplayClaims: () => {},
    setLocale: () => {},
  };
  return {
    globals: createPageGlobals(host, createPageChannel(host), display),
    requests,
    pushed,
  };
}

test('gives each kind of page its own globals', () => {
  const everywhere = 'restartHarness openInFinder';
  const ofHarness = `${everywhere} protocolVersion browser automationMigration agentBrowser siteRules highRisk browserChoice chromeBridge chromeConfirm`;
  const cases: readonly (readonly [address: string, desktop: string, failureBridge: boolean])[] = [
    ['file:///app/login.html?state={}', everywhere, true],
    ['http://127.0.0.1:43130/?token=x', ofHarness, false],
    ['http://localhost:9/', ofHarness, false],
    ['https://localhost/', everywhere, false],
    ['http://127.0.0.1.example/', everywhere, false],
  ];
  for (const [address, desktop, failureBridge] of cases) {
    const { globals } = openPage(address);
    assert.equal(Object.keys(globals.ravkDesktop).join(' '), desktop, address);
    assert.equal('ravkStartupFailure' in globals, failureBridge, address);
    assert.ok(Object.values(globals).every(Object.isFrozen), address);
  }
});

test("sends only a method's own arguments, also when it is used as a listener", async () => {
  const { globals, requests } = openPage('http://127.0.0.1/');
  const onClick: (event: Event) => unknown = globals.ravkUpdates.install;
  await onClick(new Event('click'));
  await Promise.all(['1.0.0'].map(globals.ravkWhatsNew.acknowledge));
  assert.deepEqual(requests, [['updates:install'], ['whats-new:acknowledge', '1.0.0']]);
});

const button = { label: 'Do', busyLabel: 'Doing…' };
const model = {
  locale: 'en',
  kind: 'harness-exit',
  title: 'It stopped',
  summary: 'Try again.',
  detailsLabel: 'Details',
  details: { message: 'exit 1', logTail: ['a', 'b'] },
  actions: { retry: button, exportDiagnostics: button, quit: button },
  actionFailedNotice: 'It did not start.',
};

test('gives the failure page a complete model or none', async () => {
  const cases: readonly (readonly [answer: unknown, model: unknown])[] = [
    [model, model],
    [
      { ...model, hint: 'Disk full', secret: 1 },
      { ...model, hint: 'Disk full' },
    ],
    [undefined, undefined],
    [{ ...model, kind: 'other' }, undefined],
    [{ ...model, hint: 3 }, undefined],
    [{ ...model, details: { message: '', logTail: ['a', 1] } }, undefined],
    [{ ...model, actions: { retry: button, quit: button } }, undefined],
  ];
  for (const [answer, expected] of cases) {
    const { globals } = openPage('file:///app/splash.html', { 'startup-failure:model': answer });
    assert.deepEqual(await globals.ravkStartupFailure?.model(), expected);
  }
});

test('passes only known actions of the failure page to the app', async () => {
  const { globals, requests } = openPage('file:///app/splash.html', {
    'startup-failure:action': { ok: true, message: 'saved', tone: 3 },
  });
  assert.deepEqual(await globals.ravkStartupFailure?.action('erase'), { ok: false });
  assert.deepEqual(await globals.ravkStartupFailure?.action('retry'), {
    ok: true,
    message: 'saved',
  });
  assert.deepEqual(requests, [['startup-failure:action', 'retry']]);
});

test('returns valid browser settings to the page, and never rejects', async () => {
  const rule = { pattern: 'a.test', tier: 'read', source: { kind: 'manual', at: 1 }, updatedAt: 1 };
  const unavailable = { ok: false, code: 'unavailable' };
  const cases: readonly (readonly [answer: unknown, expected: unknown])[] = [
    [
      { ok: true, rules: [rule, { ...rule, tier: 'all' }, { ...rule, pattern: 'A.test' }] },
      { ok: true, rules: [rule] },
    ],
    [{ ok: true }, unavailable],
    [
      { ok: false, code: 'invalid-tier', more: 1 },
      { ok: false, code: 'invalid-tier' },
    ],
    [{ ok: false, code: 'other' }, unavailable],
    [new Error('refused'), unavailable],
  ];
  for (const [answer, expected] of cases) {
    const { globals } = openPage('http://127.0.0.1/', { 'ravk-desktop:site-rules-list': answer });
    assert.deepEqual(await globals.ravkDesktop.siteRules?.list(), expected);
  }

  const { globals, requests } = openPage('http://127.0.0.1/', {
    'ravk-desktop:high-risk-get': { ok: true, settings: { confirm: false } },
    'ravk-desktop:browser-choice-put': { ok: true, choice: { browser: 'Chrome' } },
  });
  assert.deepEqual(await globals.ravkDesktop.highRisk?.get(), unavailable);
  const unnamed: { browser: string } = JSON.parse('null');
  assert.deepEqual(await globals.ravkDesktop.browserChoice?.put(unnamed), unavailable);
  assert.deepEqual(requests.at(-1), ['ravk-desktop:browser-choice-put', { browser: 'undefined' }]);
});

test('reports changed settings to a page even if one of its listeners throws', (t) => {
  const complaints = t.mock.method(console, 'error', () => {}).mock;
  const { globals, pushed } = openPage('http://127.0.0.1/');
  const { siteRules, highRisk, browserChoice } = globals.ravkDesktop;
  const failure = new Error('A broken listener.');
  for (const [channel, settings, subject] of [
    ['site-rules', siteRules, 'website rules'],
    ['high-risk', highRisk, 'high-risk settings'],
    ['browser-choice', browserChoice, 'browser choice'],
  ] as const) {
    let callCount = 0;
    settings?.onChange(() => {
      throw failure;
    });
    settings?.onChange(() => void callCount++);
    pushed.get(`ravk-desktop:${channel}-changed`)?.();
    assert.equal(callCount, 1, subject);
    const complaint = [`[Orvane AI] ${subject} listener failed`, failure];
    assert.deepEqual(complaints.calls.at(-1)?.arguments, complaint);
  }
});
