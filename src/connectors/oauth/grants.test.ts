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

/** Grants whose server answers when the test says so, beginning with "r1". */
function start(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-grants-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const keyring = createKeyring();
  const store = createCredentialStore(folder, keyring);
  const sent: string[] = [];
  const revoked: string[] = [];
  let answer = (_: RefreshResult) => {};
  const grants = createConnectorGrants({
    store,
    oauthClient: {
      refresh: ({ refreshToken }) => {
        sent.push(refreshToken);
        return new Promise((resolve) => {
          answer = resolve;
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
  const rotate = (token: string) => answer({ kind: 'refreshed', credentials: grantOf(token) });
  return {
    store,
    keyring,
    grants,
    holder,
    sent,
    revoked,
    rotate,
    answer: (to: RefreshResult) => answer(to),
  };
}

test('callers share one renewal, and a refused one removes the grant', async (t) => {
  const { store, grants, holder, sent, rotate, answer } = start(t);
  const both = [grants.refresh(holder), grants.refresh(holder)];
  rotate('r2');
  const expected = { kind: 'refreshed', credentials: grantOf('r2'), stored: true };
  assert.deepEqual(await Promise.all(both), [expected, expected]);
  assert.deepEqual([sent, store.read('key')], [['r1'], grantOf('r2')]);

  const unavailable = grants.refresh(holder);
  answer({ kind: 'unavailable', message: 'm' });
  assert.equal((await unavailable).kind, 'unavailable');
  assert.deepEqual(grants.read('key'), grantOf('r2'));
  const refused = grants.refresh(holder);
  answer({ kind: 'grant_revoked', message: 'm' });
  assert.equal((await refused).kind, 'grant_revoked');
  assert.equal(store.isMissing('key'), true);
  assert.deepEqual(await grants.refresh(holder), { kind: 'missing' });
});

test('a renewed grant that cannot be stored is used, and stored as soon as it can be', async (t) => {
  const { store, keyring, grants, holder, sent, revoked, rotate } = start(t);
  const locked = grants.refresh(holder);
  keyring.locked = true;
  rotate('r2');
  assert.deepEqual(await locked, { kind: 'refreshed', credentials: grantOf('r2'), stored: false });
  assert.deepEqual(grants.read('key'), grantOf('r2'));

  // Out of reach: root reads every file, but no folder.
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

test('whoever changes the grant during its renewal wins, and the late one is revoked', async (t) => {
  const { store, grants, holder, revoked, rotate } = start(t);
  const changes: Readonly<Record<string, () => void>> = {
    'a disconnect': () => grants.clear('key'),
    'a connect': () => grants.write('key', grantOf('new')),
    'somebody with the file': () => store.clear('key'),
  };
  for (const [who, change] of Object.entries(changes)) {
    grants.write('key', grantOf('r1'));
    const renewal = grants.refresh(holder);
    change();
    const kept = store.read('key');
    rotate(`late for ${who}`);
    await grants.renewalEnded('key');
    assert.deepEqual(await renewal, { kind: 'superseded' });
    assert.deepEqual(store.read('key'), kept, who);
    assert.equal(revoked.at(-1), `late for ${who} of null`);
  }
});
