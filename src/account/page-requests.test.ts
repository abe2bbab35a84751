import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageRequestRegistry, RequestSender } from '../common/page-channel.ts';
import { registerAccountRequests } from './page-requests.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';

type Handler = (values: readonly unknown[], sender: RequestSender) => unknown;
const sender: RequestSender = {
  address: '',
  push() {},
  createFileUrl: () => '',
  onGone: () => () => {},
};

function register() {
  const { session, change } = createScriptedSession(SIGNED_IN);
  const handlers = new Map<string, Handler>();
  const done: string[] = [];
  const requests: PageRequestRegistry = {
    handle: ({ channel }, handler) => void handlers.set(channel, handler),
  };
  registerAccountRequests({
    requests,
    push: ({ channel }, ..._values) => void done.push(channel),
    session,
    signInGate: {
      openSignInGate: async () => {},
      resolveLoginAction: ({ type }) => void done.push(type),
    },
    signOut: {
      signOutAndReturnToGate: async (gesture) => void done.push(`${gesture}`),
    },
    gatewayStatus: {
      read: () => ({ state: 'available' }),
      retry: async () => ({ status: { state: 'available' }, restarting: false }),
    },
    creditUsage: { read: async () => ({ status: 'signed-out' }) },
    clipboard: { writeText: async (text) => void done.push(text) },
    locale: () => 'en',
    appVersion: '1.0.0',
    log: () => {},
  });
  const ask = async (channel: string, ...values: readonly unknown[]) =>
    handlers.get(channel)?.(values, sender);
  return { session, change, ask, done };
}

test('copies the sign-in link to the clipboard, but never returns it to the page', async () => {
  const { session, ask, done } = register();
  assert.deepEqual(await ask('login:copy-link'), { ok: false });
  await session.startLogin();
  assert.deepEqual(await ask('login:copy-link'), { ok: true });
  assert.deepEqual(done, ['session:changed', 'https://auth.test/flow']);
});

test('refuses a sign-out with arguments', async () => {
  const { ask, done } = register();
  await assert.rejects(ask('session:sign-out', undefined), {
    name: 'TypeError',
    message: 'session:sign-out takes no arguments',
  });
  assert.deepEqual(done, []);
  assert.deepEqual(await ask('session:sign-out'), { ok: true });
  assert.deepEqual(await ask('session:erase-local-data'), { ok: true });
  assert.deepEqual(done, ['sign-out', 'erase']);
});

test('tells a page who is signed in, and nothing more', async () => {
  const { session, ask } = register();
  const facts = { appVersion: '1.0.0', locale: 'en', organizationName: null };
  assert.deepEqual(await ask('session:state'), {
    ...facts,
    status: 'signed-in',
    account: { email: null, displayName: null },
    workspaceName: null,
  });
  await session.startLogin();
  assert.deepEqual(await ask('session:state'), {
    ...facts,
    status: 'signed-out',
    account: null,
    workspaceName: null,
  });
});
