import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createSignal } from '../common/signal.ts';
import {
  createHighRiskSettingsStore,
  createSiteRuleStore,
  DEFAULT_HIGH_RISK_SETTINGS,
  decideSiteAccess,
  type SiteDecision,
  type SiteRule,
} from '../page-automation/index.ts';
import { createTestSettings } from '../page-automation/settings/test-settings.ts';
import { ChromeBridgeRequestError } from './connection.ts';
import { createExtensionSafetySettings } from './safety-settings.ts';
import { createTestConnection, type RequestAnswers } from './test-connection.ts';

const ruleFor = (pattern: string, tier: SiteRule['tier']): SiteRule => ({
  pattern,
  tier,
  source: { kind: 'manual', at: 1 },
  updatedAt: 1,
});
const HIGH_RISK = { ...DEFAULT_HIGH_RISK_SETTINGS, confirm: false };
const OWN = [ruleFor('own.test', 'block')];
const shares = (rules: readonly SiteRule[], migrated = true) => ({
  settings: { version: 1, rules, keywords: ['Pay'] },
  migrated,
});
const codeOf = (decision: SiteDecision) =>
  decision.kind === 'deny' ? `${decision.code} ${decision.place ?? 'app'}` : decision.kind;

/** Creates the settings of an app with one rule, and an extension with these responses. */
function createTestSafetySettings(answers: RequestAnswers) {
  const link = createTestConnection(answers);
  const ownChanged = createSignal<[]>(() => {});
  const user = { signedIn: true };
  const { siteRules, highRisk } = createExtensionSafetySettings({
    connections: { current: () => link, onConnection: () => () => {} },
    siteRules: {
      listStored: async () => OWN,
      decide: async (host, access) => decideSiteAccess(OWN, host, access),
      trust: async () => assert.fail('The extension keeps it.'),
      onChange: ownChanged.subscribe,
    },
    highRisk: { get: async () => HIGH_RISK, getStored: async () => HIGH_RISK },
    signedIn: () => user.signedIn,
    log() {},
  });
  return {
    link,
    user,
    siteRules,
    highRisk,
    ownChanged,
    decides: async (host: string) => codeOf(await siteRules.decide(host, 'read')),
    times: (method: string) => link.requests.filter((asked) => asked === method).length,
  };
}

test('applies the extension’s rules and high-risk words, and the app’s switches', async () => {
  const trusted = ruleFor('new.test', 'operate');
  const { link, siteRules, highRisk, decides } = createTestSafetySettings({
    'settings.get': () => shares([ruleFor('bank.test', 'block'), ruleFor('bank.test', 'operate')]),
    'settings.trust': () => ({ ...shares([trusted], false), rule: trusted }),
  });
  assert.equal(await decides('bank.test'), 'site-blocked chrome-extension');
  assert.equal(await decides('own.test'), 'allow');
  assert.deepEqual(await highRisk.get(), {
    ...DEFAULT_HIGH_RISK_SETTINGS,
    confirm: false,
    keywords: ['Pay'],
  });
  link.emit('settings.changed', shares([ruleFor('own.test', 'block')]));
  assert.equal(await decides('bank.test'), 'allow');
  assert.deepEqual(await siteRules.trust('New.test.', 's'), trusted);
  assert.equal((await siteRules.decide('new.test', 'write')).kind, 'allow');
  assert.equal(link.requests.includes('settings.migrate'), false);
});

test('migrates the app’s rules when a user has signed in', async () => {
  const work = createTestSafetySettings({
    'settings.get': () => shares([], false),
    'settings.migrate': ({ rules }) => shares(Object(rules)),
  });
  work.user.signedIn = false;
  assert.equal(await work.decides('own.test'), 'allow');
  work.user.signedIn = true;
  assert.equal(work.times('settings.migrate'), 0);
  work.ownChanged.emit();
  assert.equal(await work.decides('own.test'), 'site-blocked chrome-extension');
  work.ownChanged.emit();
  await work.decides('own.test');
  assert.equal(work.times('settings.migrate'), 1);
});

test('migrates no defaults in place of settings that cannot be read for a moment', async (t) => {
  const { options, directory } = createTestSettings(t);
  await createHighRiskSettingsStore(options).put({ keywords: ['Send tea'] });
  const file = join(directory, readdirSync(directory)[0] ?? '');
  renameSync(file, `${file}.away`);
  mkdirSync(file);

  const sent: unknown[] = [];
  const link = createTestConnection({
    'settings.get': () => shares([], false),
    'settings.migrate': ({ keywords }) => {
      sent.push(keywords);
      return shares([]);
    },
  });
  const siteRules = createSiteRuleStore(options);
  const { highRisk } = createExtensionSafetySettings({
    connections: { current: () => link, onConnection: () => () => {} },
    siteRules,
    highRisk: createHighRiskSettingsStore(options),
    signedIn: () => true,
    log() {},
  });
  await highRisk.get();
  assert.deepEqual(sent, []);

  rmSync(file, { recursive: true });
  renameSync(`${file}.away`, file);
  await siteRules.put('bank.test', 'block');
  await highRisk.get();
  assert.deepEqual(sent, [['Send tea']]);
});

test('applies the app’s rules if the extension does not share its own', async () => {
  const answer = { code: 'aborted' };
  const work = createTestSafetySettings({
    'settings.get': () => {
      throw new ChromeBridgeRequestError(answer.code);
    },
  });
  assert.equal(await work.decides('own.test'), 'site-blocked app');
  // An extension that failed is asked again, but not one that does not know the request.
  answer.code = 'unknown-method';
  for (let count = 0; count < 3; count += 1) {
    assert.equal(await work.decides('own.test'), 'site-blocked app');
  }
  assert.equal(work.times('settings.get'), 2);
});
