import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createKeyring } from '../../../peers/common/keyring.ts';
import type { ConnectorCredentials } from '../credentials.ts';
import { createCredentialStore } from '../encrypted-records.ts';
import type { RefreshResult } from './client.ts';
import { createConnectorGrants, type GrantHolder } from './grants.ts';

const grantOf = (refreshToken: string): ConnectorCredentials => ({
  clientId: 'client',
  accessToken: `access for ${refreshToken}`,
  refreshToken,
  accessTokenExpiresAt: 0,
  revocation: undefined,
  grantedScopes: undefined,
});

/** Creates grants with the refresh token "r1". A refresh waits for `rotate` or `respond`. */
function start(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-grants-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const keyring = createKeyring();
  const store = createCredentialStore(folder, keyring);
  const sent: string[] = [];
  const revoked: string[] = [];
  let respond = (_: RefreshResult) => {};
  const grants = createConnectorGrants({
    store,
    oauthClient: {
      refresh: ({ refreshToken }) => {
        sent.push(refreshToken);
        return new Promise((resolve) => {
          respond = resolve;
        });
      },
    },
    tokenRevoker: {
      revoke: async ({ credentials, userId }) => {
        revoked.push(`${credentials.refreshToken} of ${userId}`);
        return 'revoked';
      },
    },
  });
  const holder: GrantHolder = {
    connectorId: 'notes',
    storageKey: 'key',
    discovery: { resource: '', resourceMetadataUrl: '' },
    log: () => {},
  };
  grants.write('key', grantOf('r1'));
  const rotate = (token: string) => respond({ kind: 'refreshed', credentials: grantOf(token) });
  return {
    store,
    keyring,
    grants,
    holder,
    sent,
    revoked,
    rotate,
    respond: (to: RefreshResult) => respond(to),
  };
}

test('shares one refresh between callers, and deletes a refused grant', async (t) => {
  const { store, grants, holder, sent, rotate, respond } = start(t);
  const both = [grants.refresh(holder), grants.refresh(holder)];
  rotate('r2');
  const expected = { kind: 'refreshed', credentials: grantOf('r2'), stored: true };
  assert.deepEqual(await Promise.all(both), [expected, expected]);
  assert.deepEqual([sent, store.read('key')], [['r1'], grantOf('r2')]);

  const unavailable = grants.refresh(holder);
  respond({ kind: 'unavailable', message: 'm' });
  assert.equal((await unavailable).kind, 'unavailable');
  assert.deepEqual(grants.read('key'), grantOf('r2'));
  const refused = grants.refresh(holder);
  respond({ kind: 'grant_revoked', message: 'm' });
  assert.equal((await refused).kind, 'grant_revoked');
  assert.equal(store.isMissing('key'), true);
  assert.deepEqual(await grants.refresh(holder), { kind: 'missing' });
});

test('uses a refreshed grant that cannot be stored, and stores it later', async (t) => {
  const { store, keyring, grants, holder, sent, revoked, rotate } = start(t);
  const locked = grants.refresh(holder);
  keyring.locked = true;
  rotate('r2');
  assert.deepEqual(await locked, { kind: 'refreshed', credentials: grantOf('r2'), stored: false });
  assert.deepEqual(grants.read('key'), grantOf('r2'));

  // Makes the file unreadable. A folder in its place also works for root.
  keyring.locked = false;
  renameSync(store.path, `${store.path}.away`);
  mkdirSync(store.path);
  const again = grants.refresh(holder);
  rotate('r3');
  assert.equal((await again).kind, 'refreshed');
  rmSync(store.path, { recursive: true });
  renameSync(`${store.path}.away`, store.path);
  assert.deepEqual(grants.read('key'), grantOf('r3'));
  assert.deepEqual(store.read('key'), grantOf('r3'));
  assert.deepEqual([sent, revoked], [['r1', 'r2'], []]);
});

test('keeps a change that was made during a refresh, and revokes the refreshed grant', async (t) => {
  const { store, grants, holder, revoked, rotate } = start(t);
  const changes: Readonly<Record<string, () => void>> = {
    'a disconnect': () => grants.clear('key'),
    'a connect': () => grants.write('key', grantOf('new')),
    'another process': () => store.clear('key'),
  };
  for (const [who, change] of Object.entries(changes)) {
    grants.write('key', grantOf('r1'));
    const refresh = grants.refresh(holder);
    change();
    const kept = store.read('key');
    rotate(`late for ${who}`);
    await grants.refreshEnded('key');
    assert.deepEqual(await refresh, { kind: 'superseded' });
    assert.deepEqual(store.read('key'), kept, who);
    assert.equal(revoked.at(-1), `late for ${who} of null`);
  }
});
