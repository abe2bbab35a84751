import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createKeyring } from '../../../peers/common/keyring.ts';
import { createCredentialStore } from '../encrypted-records.ts';
import type { RevokeResult } from './client.ts';
import { createConnectorGrants } from './grants.ts';
import { createInternalCredentialMigration } from './internal-credential-migration.ts';

test('deletes the grants of workspace services, but only after revoking them', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-migration-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const keyring = createKeyring();
  const store = createCredentialStore(folder, keyring);
  const revoked: string[] = [];
  const log: string[] = [];
  let result: Promise<RevokeResult> | RevokeResult;
  const migration = createInternalCredentialMigration({
    grants: createConnectorGrants({
      store,
      oauthClient: { refresh: () => Promise.reject(new Error('nothing is renewed')) },
      tokenRevoker: { revoke: async () => 'revoked' },
    }),
    secretStore: store,
    revokeToken: async ({ refreshToken }) => {
      revoked.push(refreshToken);
      return result;
    },
    log: (line) => log.push(line),
  });
  const storeGrant = (storageKey: string) =>
    store.write(storageKey, {
      clientId: 'client',
      accessToken: 'a',
      refreshToken: `r of ${storageKey}`,
      accessTokenExpiresAt: 0,
    });
  const run = async (...storageKeys: string[]) => {
    const discovery = { resource: '', resourceMetadataUrl: '' };
    const candidates = storageKeys.map((storageKey) => ({
      connectorId: 'c',
      storageKey,
      discovery,
    }));
    return [...(await migration.run(candidates)).values()].join();
  };

  storeGrant('external');
  storeGrant('a');
  result = { kind: 'unavailable', code: 'timeout', message: 'm' };
  assert.equal(await run('a', 'b'), 'kept_for_retry,none');
  keyring.locked = true;
  assert.equal(await run('a'), 'kept_for_retry');
  keyring.locked = false;
  assert.deepEqual(store.keys(), ['external', 'a']);

  const late = Promise.withResolvers<RevokeResult>();
  result = late.promise;
  const slow = run('a');
  assert.equal(await run('a', 'b'), 'in_flight,none');
  late.resolve({ kind: 'revoked' });
  assert.equal(await slow, 'deleted');
  result = { kind: 'refused', code: 'http_403', message: 'm' };
  storeGrant('a');
  assert.equal(await run('a'), 'deleted');
  assert.deepEqual(revoked, ['r of a', 'r of a', 'r of a']);

  storeGrant('a');
  keyring.key = 'another';
  assert.equal(await run('a'), 'deleted');
  assert.equal(revoked.length, 3);
  assert.deepEqual(store.keys(), ['external']);

  writeFileSync(store.path, '{');
  assert.equal(await run('a'), '');
  assert.match(log.at(-1) ?? '', /stage=list result=failed/);
});
