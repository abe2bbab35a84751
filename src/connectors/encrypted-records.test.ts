import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createKeyring } from '../../peers/common/keyring.ts';
import type { ConnectorCredentials, PendingTokenRevoke } from './credentials.ts';
import { createEnabledConnectorsStore } from './enabled-connectors.ts';
import {
  createCredentialStore,
  createPendingTokenRevokeStore,
  isEncryptionUnavailableError,
} from './encrypted-records.ts';

function start(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-connectors-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const keyring = createKeyring();
  const data = join(folder, 'user data');
  return { data, keyring, store: createCredentialStore(data, keyring) };
}

const GRANT: ConnectorCredentials = {
  clientId: 'client',
  accessToken: 'access',
  refreshToken: 'refresh',
  accessTokenExpiresAt: 1,
  revocation: { issuer: 'https://a.example', revocationEndpoint: null },
  foreignTokenEndpoint: 'https://b.example/token',
  grantedScopes: ['read'],
};

test('encrypts each record separately, in a file that only the user can read', (t) => {
  const { store } = start(t);
  assert.deepEqual([store.read('a'), store.keys(), store.isMissing('a')], [undefined, [], true]);
  store.clear('a');
  assert.equal(existsSync(store.path), false);

  store.write('a', GRANT);
  store.write('b', { ...GRANT, refreshToken: 'other' });
  store.write('a', { ...GRANT, refreshToken: 'rotated' });
  assert.deepEqual(store.read('a'), { ...GRANT, refreshToken: 'rotated' });
  assert.deepEqual(store.keys(), ['a', 'b']);
  assert.match(readFileSync(store.path, 'utf8'), /^\{"a":"[\w+/=]+","b":"[\w+/=]+"\}$/);
  const modes = [store.path, dirname(store.path)].map((path) => statSync(path).mode & 0o777);
  assert.deepEqual(modes, [0o600, 0o700]);

  const written = statSync(store.path).ino;
  store.clear('c');
  assert.equal(statSync(store.path).ino, written);
  store.clear('a', 'b');
  assert.equal(existsSync(store.path), false);
});

test('keeps records that cannot be decrypted, and refuses to store unencrypted ones', (t) => {
  const { store, keyring } = start(t);
  store.write('a', GRANT);
  keyring.key = 'k2';
  store.write('b', GRANT);
  assert.deepEqual([store.read('a'), store.isMissing('a')], [undefined, false]);
  assert.deepEqual(store.keys(), ['a', 'b']);
  keyring.locked = true;
  assert.throws(() => store.write('c', GRANT), isEncryptionUnavailableError);
  keyring.locked = false;
  keyring.key = 'k1';
  assert.deepEqual(store.read('a'), GRANT);
});

test('never overwrites an unreadable file, and sets a damaged one aside', (t) => {
  const { store, data } = start(t);
  const assertUnreadable = () => {
    assert.deepEqual([store.read('a'), store.keys(), store.isMissing('a')], [undefined, [], false]);
  };
  // Makes the file unreadable. A folder in its place also works for root.
  mkdirSync(store.path, { recursive: true });
  assertUnreadable();
  assert.throws(() => store.write('a', GRANT), { code: 'EISDIR' });
  assert.throws(() => store.clear('a'), { code: 'EISDIR' });
  rmSync(store.path, { recursive: true });

  for (const damaged of ['{"a":', '[]', '7']) {
    writeFileSync(store.path, damaged);
    assertUnreadable();
    store.clear('a');
    assert.equal(readFileSync(store.path, 'utf8'), damaged);
    store.write('b', GRANT);
    assert.deepEqual(store.keys(), ['b']);
    const aside = readdirSync(data).filter((name) => name.includes('.damaged-'));
    assert.ok(aside.some((name) => readFileSync(join(data, name), 'utf8') === damaged));
  }
});

test('reads the valid parts of a record', (t) => {
  const { store, data, keyring } = start(t);
  const writeRaw = (entry: unknown) => {
    const encrypted = Buffer.from(keyring.encryptString(JSON.stringify(entry))).toString('base64');
    writeFileSync(store.path, JSON.stringify({ a: encrypted, b: 7 }));
  };
  store.write('a', GRANT);
  writeRaw({ ...GRANT, refreshToken: '' });
  assert.deepEqual([store.read('a'), store.keys()], [undefined, ['a']]);
  writeRaw({
    ...GRANT,
    revocation: { issuer: 'i', revocationEndpoint: '' },
    grantedScopes: ['a', '', 5],
  });
  assert.deepEqual(store.read('a'), { ...GRANT, revocation: undefined, grantedScopes: ['a'] });

  const revokes = createPendingTokenRevokeStore(data, keyring);
  const pending: Omit<PendingTokenRevoke, 'userId'> = {
    connectorId: 'c',
    connectorKey: 'key',
    resourceMetadataUrl: 'https://m.example/meta',
    resource: 'https://m.example/mcp',
    preferredAuthorizationServer: undefined,
    clientId: 'client',
    refreshToken: 'refresh',
    revocation: GRANT.revocation,
    requestedAt: 5,
  };
  revokes.write('r', { ...pending, userId: '' });
  assert.deepEqual(revokes.read('r'), { ...pending, userId: null });
});

test('stores a sorted list of connectors without duplicates', (t) => {
  const { data } = start(t);
  const store = createEnabledConnectorsStore(data);
  store.disable('a');
  assert.deepEqual([store.isEnabled('a'), existsSync(store.path)], [false, false]);
  for (const key of ['b', 'a', 'b']) store.enable(key);
  assert.deepEqual([store.ids(), store.isEnabled('a')], [['a', 'b'], true]);
  store.disable('a');
  store.disable('b');
  assert.equal(readFileSync(store.path, 'utf8'), '[]');
});
