import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import type { SessionState } from '../../account/session.ts';
import { createScriptedSession, SIGNED_IN } from '../../account/test-session.ts';
import { createWorkflowSourceRpc, type WorkflowSourceRpcOptions } from './workflow-source-rpc.ts';

const signedIn = (id: string, workspaceSlug: string | undefined): SessionState => ({
  ...SIGNED_IN,
  user: { id },
  workspaceSlug,
});
const SIGNED_OUT: SessionState = { status: 'signed-out', reason: 'signed-out' };

/** Starts a server, and a client that sends the owner it last heard of. */
async function start(t: TestContext, timeouts: WorkflowSourceRpcOptions['timeouts'] = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-sources-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const userData = join(folder, 'user data');
  const file = join(userData, 'workflow-source-credentials.json');
  const log: string[] = [];
  const { session, change } = createScriptedSession(signedIn('ann', 'juniper'));
  const keychain = { available: true, working: true };

  const rpc = createWorkflowSourceRpc({
    userData,
    cipher: {
      isEncryptionAvailable: () => keychain.available,
      encryptString: (text) => Buffer.from(text).map((byte) => byte ^ 255),
      decryptString(bytes) {
        if (!keychain.working) throw new Error('another key');
        return Buffer.from(bytes.map((byte) => byte ^ 255)).toString();
      },
    },
    hideSecret: () => {},
    session,
    log: (line) => log.push(line),
    timeouts,
  });
  const { port, token } = await rpc.start();
  t.after(rpc.stop);

  let owner: Record<string, string> = {};
  async function ask(route: string, body: unknown = {}, init: RequestInit = {}) {
    const response = await fetch(`${rpc.url}/v1/workflow-sources/${route}`, {
      method: 'POST',
      body: typeof body === 'string' ? body : JSON.stringify(body),
      ...init,
      headers: { authorization: `Bearer ${token}`, ...owner, ...init.headers },
    });
    const content = JSON.parse(await response.text());
    return response.ok ? content : `${response.status} ${content.code}`;
  }
  async function learnOwner() {
    const { identity, version } = await ask('state');
    owner = {
      'x-orvane-workflow-owner': identity,
      'x-orvane-workflow-version': String(version),
    };
  }
  await learnOwner();
  return {
    rpc,
    port,
    token,
    file,
    log,
    keychain,
    ask,
    learnOwner,
    change,
  };
}

const source = (changes: object = {}) => ({
  id: randomUUID(),
  label: 'Orders',
  host: 'db.example.org',
  port: 5432,
  database: 'orders',
  user: 'reader',
  password: 'open sesame',
  ...changes,
});

test('stores sources encrypted, and only for their owner', async (t) => {
  const { ask, file, change, learnOwner } = await start(t);
  const first = source({ label: ' Orders ', host: ' ::1 ' });
  const second = source({ label: 'Stock', tls: false });
  assert.deepEqual(await ask('write', first), { id: first.id, label: 'Orders' });
  await ask('write', second);
  const { password, ...settings } = { ...first, label: 'Orders', host: '::1', tls: true };
  assert.deepEqual(await ask('read', { id: first.id }), { ...settings, password });
  assert.deepEqual(await ask('settings', { id: first.id }), settings);

  await ask('write', { ...settings, label: 'Sales' });
  assert.equal((await ask('read', { id: first.id })).password, password);
  const both = [
    { id: first.id, label: 'Sales' },
    { id: second.id, label: 'Stock' },
  ];
  assert.deepEqual(await ask('list'), both);
  assert.equal(readFileSync(file, 'utf8').includes('sesame'), false);

  change(signedIn('ann', 'cedar'));
  assert.equal(await ask('list'), '409 identity_changed');
  await learnOwner();
  assert.deepEqual(await ask('list'), []);
  assert.equal(await ask('read', { id: first.id }), '404 source_not_configured');
  assert.deepEqual(await ask('delete', { id: first.id }), { deleted: true });
  change(signedIn('ann', 'juniper'));
  await learnOwner();
  assert.deepEqual(await ask('delete', { id: first.id }), { deleted: true });
  assert.deepEqual(await ask('list'), [both[1]]);
});

test('refuses invalid requests without changing anything', async (t) => {
  const { ask, token, change } = await start(t);
  const { password, ...withoutPassword } = source();
  for (const invalid of [
    withoutPassword,
    source({ id: 'a' }),
    source({ label: '  ' }),
    source({ label: 'a'.repeat(101) }),
    source({ host: 'a b' }),
    source({ host: 'a/b' }),
    source({ port: 0 }),
    source({ database: '' }),
    source({ password: 'a'.repeat(4097) }),
    source({ tls: null }),
    source({ note: '' }),
    [],
  ]) {
    assert.equal(await ask('write', invalid), '400 invalid_request', JSON.stringify(invalid));
  }
  for (const [route, body, init, refusal] of [
    ['list', {}, { headers: { authorization: `Bearer ${token}0` } }, '401 unauthorized'],
    ['list', {}, { headers: { origin: 'null' } }, '401 unauthorized'],
    ['list', {}, { method: 'PUT' }, '405 invalid_request'],
    ['list', '', {}, '400 invalid_request'],
    ['list', { id: 1 }, {}, '400 invalid_request'],
    ['state', { since: '1' }, {}, '400 invalid_request'],
    ['read', `{}${' '.repeat(16_383)}`, {}, '413 body_too_large'],
    ['unknown', {}, {}, '404 not_found'],
    ['list', {}, { headers: { 'x-orvane-workflow-version': '2' } }, '409 identity_changed'],
  ] as const) {
    assert.equal(await ask(route, body, init), refusal);
  }
  assert.deepEqual(await ask('list', {}, { headers: { authorization: token } }), []);

  const sources = Array.from({ length: 20 }, () => source());
  await Promise.all(sources.map((each) => ask('write', each)));
  assert.equal((await ask('list')).length, 20);
  assert.equal(await ask('write', source()), '409 source_limit');
  assert.deepEqual(await ask('write', { ...sources[7], label: 'New' }), {
    id: sources[7]?.id,
    label: 'New',
  });
  for (const nobody of [SIGNED_OUT, signedIn('ann', undefined)]) {
    change(nobody);
    assert.equal(await ask('list'), '403 signed_out');
  }
});

test('reports a failing keychain or file, and never overwrites the file', async (t) => {
  const { ask, file, keychain, log } = await start(t);
  const kept = source();
  await ask('write', kept);
  keychain.available = false;
  assert.equal(await ask('write', source()), '503 encryption_unavailable');
  keychain.available = true;
  keychain.working = false;
  const { password, ...withoutPassword } = kept;
  for (const [route, body] of [
    ['list', {}],
    ['read', { id: kept.id }],
    ['write', withoutPassword],
  ] as const) {
    assert.equal(await ask(route, body), '503 credential_unavailable');
  }
  const whole = readFileSync(file, 'utf8');
  for (const damaged of [whole.slice(0, -1), '[]', '{"a":{"b":"c"}}', '']) {
    writeFileSync(file, damaged);
    assert.equal(await ask('write', source()), '503 credential_store_unreadable');
    assert.equal(readFileSync(file, 'utf8'), damaged);
  }
  assert.deepEqual(log, []);
});

test('tells a waiting harness at once about a new user, and disconnects a silent one', async (t) => {
  const { ask, port, token } = await start(t, { poll: 50, body: 50 });
  const ann = await ask('state');
  for (const since of [1, 9]) assert.deepEqual(await ask('state', { since }), ann);
  const silent = connect(port, '127.0.0.1');
  silent.write(
    `POST /v1/workflow-sources/state HTTP/1.1\r\nhost: a\r\nauthorization: ${token}\r\ncontent-length: 9\r\n\r\n{`,
  );
  assert.equal(await text(silent), '');

  const { rpc, change, ...patient } = await start(t);
  /** Resolves when the server has received the request and waits with its response. */
  async function poll(since: number) {
    const response = patient.ask('state', { since });
    await patient.ask('state');
    return { response };
  }
  const signOut = await poll(1);
  change(SIGNED_OUT);
  assert.deepEqual(await signOut.response, { identity: null, version: 2 });
  change({ status: 'signed-out', reason: 'no-session' });
  const stop = await poll(2);
  await rpc.stop();
  assert.deepEqual(await stop.response, { identity: null, version: 2 });
  assert.equal(rpc.url, undefined);
});
