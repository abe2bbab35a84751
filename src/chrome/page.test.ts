import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chromeWebStoreUrl } from './link/extensions.ts';
import { parseChromeBridgeStatus } from './parse-bridge-status.ts';
import { parseChromeConfirmState } from './parse-confirm-state.ts';

test('leaves out invalid states of Chrome before a page gets them', () => {
  const status = { state: 'connected', extensionId: 'x', extensionDirectory: '/x' };
  assert.equal(parseChromeBridgeStatus(status), undefined);
  const store = 'b'.repeat(32);
  const parsed = parseChromeBridgeStatus({
    ...status,
    state: 'host-missing',
    storeExtensionId: store,
    storeUrl: 'https://elsewhere.test/',
    problem: 'unheard of',
    otherProfiles: Array(10).fill({ profileId: 'aaaaaaaa' }),
    policy: [{ cause: 'developer-mode', policy: '<b>' }],
  });
  assert.equal(parsed?.storeUrl, undefined);
  assert.equal(parsed?.problem, undefined);
  assert.equal(parsed?.otherProfiles?.length, 8);
  assert.equal(parsed?.policy, undefined);
  const known = { ...status, state: 'host-missing', storeExtensionId: store };
  const storeUrl = chromeWebStoreUrl(store);
  assert.equal(parseChromeBridgeStatus({ ...known, storeUrl })?.storeUrl, storeUrl);

  const question = {
    id: 'q',
    kind: 'site',
    sessionId: 's',
    tabId: 1,
    action: 'click',
    host: '',
    target: { role: 'button', name: '' },
    reasons: [],
    answers: ['later', 'never', 'maybe', 'deny'],
    expiresAt: 1,
    text: { title: 'Click?', reasons: ['x'.repeat(201)] },
  };
  const keyword = { kind: 'keyword', keyword: 'x'.repeat(65) };
  const state = parseChromeConfirmState(
    {
      pending: [question, { ...question, reasons: [keyword] }, { ...question, answers: ['later'] }],
      settled: {},
      paused: [
        { sessionId: 's', tabId: '12', cause: 'handoff', reason: 'login' },
        { sessionId: 's', tabId: 1, cause: 'user', reason: 'login' },
      ],
    },
    (reason) => reason === 'login',
  );
  assert.deepEqual(
    state.pending.map(({ answers, text }) => ({ answers, text })),
    [{ answers: ['deny'], text: undefined }],
  );
  assert.deepEqual(state.settled, []);
  assert.deepEqual(state.paused, [
    { sessionId: 's', tabId: null, cause: 'handoff', reason: 'login' },
    { sessionId: 's', tabId: 1, cause: 'user' },
  ]);
});
