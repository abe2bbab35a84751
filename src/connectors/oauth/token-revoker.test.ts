import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createKeyring } from '../../../peers/common/keyring.ts';
import { createPendingTokenRevokeStore } from '../encrypted-records.ts';
import type { RevokeResult } from './client.ts';
import { createTokenRevoker, type TokenRevokeRequest } from './token-revoker.ts';

const DOWN: RevokeResult = { kind: 'unavailable', code: 'timeout', message: 'no response' };
const REVOKED: RevokeResult = { kind: 'revoked' };

/** Each `startApp` is like a restart of the app. The server responds with `world.result`. */
function start(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const folder = mkdtempSync(join(tmpdir(), 'orvane-revokes-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const keyring = createKeyring();
  const store = createPendingTokenRevokeStore(folder, keyring);
  const world = {
    result: DOWN,
    signedIn: 'ann' as string | null,
    /** The refresh tokens that the server has received. */
    sent: [] as string[],
    log: [] as string[],
  };
  const startApp = () =>
    createTokenRevoker({
      store,
      revokeToken: async ({ refreshToken }) => {
        world.sent.push(refreshToken);
        return world.result;
      },
      getSignedInUserId: () => world.signedIn,
      onChanged: () => {},
      log: (line) => world.log.push(line),
    });
  /** Advances the time, and returns the refresh tokens that the server received meanwhile. */
  const pass = async (seconds: number) => {
    const before = world.sent.length;
    t.mock.timers.tick(seconds * 1000);
    await setImmediate();
    return world.sent.slice(before);
  };
  return { store, keyring, world, startApp, pass };
}

function requestFor(refreshToken: string, userId?: string | null): TokenRevokeRequest {
  return {
    connectorId: 'notes',
    connectorKey: `key of ${refreshToken}`,
    userId,
    credentials: { clientId: 'client', refreshToken },
    discovery: {
      resource: 'https://notes.example/mcp',
      resourceMetadataUrl: 'https://notes.example/m',
    },
  };
}

test('retries with growing delays until the server responds', async (t) => {
  const { store, world, startApp, pass } = start(t);
  const revoker = startApp();
  const first = revoker.revoke(requestFor('r1'));
  assert.deepEqual([store.keys().length, revoker.isPending('key of r1')], [1, false]);
  assert.equal(await first, 'pending');
  assert.deepEqual([revoker.isPending('key of r1'), revoker.isPending('key of r2')], [true, false]);
  for (const seconds of [30, 120, 300, 300]) {
    assert.deepEqual(await pass(seconds - 1), []);
    assert.deepEqual(await pass(1), ['r1']);
  }
  world.result = REVOKED;
  assert.deepEqual(await pass(300), ['r1']);
  assert.deepEqual([store.keys(), revoker.isPending('key of r1')], [[], false]);
  assert.deepEqual(await pass(3600), []);
  assert.equal(
    world.log[1],
    'revoke notes: pending (backoff) — stage=request code=timeout (no response); attempt 2 failed, next in 120s',
  );
});

test('does not retry after a final result', async (t) => {
  const { store, world, startApp, pass } = start(t);
  const revoker = startApp();
  const results: readonly (readonly [RevokeResult, string])[] = [
    [REVOKED, 'revoked'],
    [{ kind: 'unsupported' }, 'dropped'],
    [{ kind: 'refused', code: 'http_403', message: 'm' }, 'dropped'],
  ];
  for (const [result, outcome] of results) {
    world.result = result;
    assert.equal(await revoker.revoke(requestFor('r')), outcome);
    assert.deepEqual([store.keys(), revoker.isPending('key of r')], [[], false]);
  }
  assert.deepEqual(await pass(3600), []);
});

test('continues with stored revocations after a restart', async (t) => {
  const { store, world, startApp, pass } = start(t);
  const before = startApp();
  await Promise.all(['r1', 'r2'].map((token) => before.revoke(requestFor(token))));
  before.stop();
  await before.retryPending('resume');
  assert.deepEqual(await pass(3600), []);
  assert.equal(await before.revoke(requestFor('r3')), 'pending');

  const after = startApp();
  assert.equal(after.isPending('key of r1'), true);
  assert.deepEqual(await pass(30), ['r1', 'r2', 'r3']);
  world.result = REVOKED;
  await Promise.all([after.retryPending('refresh'), after.retryPending('resume')]);
  assert.deepEqual(world.sent.slice(-3), ['r1', 'r2', 'r3']);
  assert.equal(world.sent.length, 9);
  assert.deepEqual(store.keys(), []);
});

test('retries only the grants of the signed-in user, and those without an owner', async (t) => {
  const { store, world, startApp } = start(t);
  const revoker = startApp();
  for (const userId of [undefined, 'ben', null]) {
    await revoker.revoke(requestFor(`of ${userId}`, userId));
  }
  assert.deepEqual(world.sent, ['of undefined', 'of ben', 'of null']);
  world.signedIn = null;
  await revoker.retryPending('refresh');
  assert.equal(world.sent.length, 6);
  world.signedIn = 'ben';
  await revoker.retryPending('refresh');
  assert.deepEqual(world.sent.slice(6), ['of ben', 'of null']);
  assert.equal(store.keys().length, 2);
});

test('keeps the stored revocations while the secret store is locked', async (t) => {
  const { store, keyring, world, startApp, pass } = start(t);
  const before = startApp();
  await before.revoke(requestFor('r1'));
  keyring.key = 'a former key';
  await before.revoke(requestFor('unreadable'));
  before.stop();
  world.sent = [];

  keyring.key = 'k1';
  keyring.locked = true;
  const revoker = startApp();
  const unread = 'pending token revokes: stage=load code=read_failed';
  assert.equal(world.log.at(-1), `${unread} (the secret store is locked)`);
  assert.equal(store.keys().length, 2);
  assert.equal(await revoker.revoke(requestFor('in memory')), 'pending');
  keyring.locked = false;
  world.result = REVOKED;
  await revoker.retryPending('refresh');
  assert.deepEqual(world.sent, ['in memory', 'in memory', 'r1']);
  assert.deepEqual(store.keys(), []);
  assert.deepEqual(await pass(3600), []);

  writeFileSync(store.path, '{');
  startApp();
  assert.equal(world.log.at(-1), `${unread} (the file cannot be read)`);
});
