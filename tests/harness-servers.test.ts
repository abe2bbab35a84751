import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl } from '../peers/harness/control.ts';
import { startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('offers files and databases of the signed-in user only to the agent', async (t) => {
  const { user, launch, directory, log } = await startSignedInApp(t);
  const { environment } = launch();
  const harness = createHarnessControl(launch());

  const files = { server: 'MY_FILES', method: 'POST', path: '/v1/my-files', body: {} };
  const response = await harness.call(files);
  assert.deepEqual([response.status, response.chunks[0]?.text], [200, '{"kind":"scope-changed"}']);
  const { RAVK_MY_FILES_PORT: port, RAVK_MY_FILES_TOKEN: token } = environment;
  for (const [host, authorization, body, status] of [
    ['localhost', `Bearer ${token}`, '{}', 403],
    ['127.0.0.1', `Bearer ${token}0`, '{}', 401],
    ['127.0.0.1', `Bearer ${token}`, Buffer.alloc(25 * 1024 * 1024 + 1), 413],
  ] as const) {
    const address = `http://${host}:${port}${files.path}`;
    const refusal = await fetch(address, { method: 'POST', headers: { authorization }, body });
    assert.equal(refusal.status, status);
  }

  /** Sends a request as the harness does. Returns the response's JSON object and its status. */
  async function sources(route: string, body: object, headers: Record<string, string> = {}) {
    const path = `/v1/workflow-sources/${route}`;
    const { status, chunks } = await harness.call({
      server: 'WORKFLOW_SOURCES',
      method: 'POST',
      path,
      body,
      headers,
    });
    return { status, ...JSON.parse(chunks.map(({ text }) => text).join('')) };
  }
  const { identity, version } = await sources('state', {});
  const owner = {
    'x-orvane-workflow-owner': identity,
    'x-orvane-workflow-version': String(version),
  };
  const source = { host: 'db', port: 5432, database: 'orders', user: 'reader' };
  const password = 'open sesame';
  const write = (changes: object) => sources('write', { ...source, ...changes }, owner);
  const ids = Array.from({ length: 20 }, () => randomUUID());
  for (const id of ids) assert.equal((await write({ id, label: id, password })).status, 200);
  assert.equal((await write({ id: randomUUID(), label: 'One more', password })).status, 409);
  await write({ id: ids[3], label: 'Sales' });
  const read = await sources('read', { id: ids[3] }, owner);
  assert.deepEqual([read.label, read.password], ['Sales', password]);
  await harness.print('stderr', `cannot connect with ${password}`);
  await eventually(() => log().includes('cannot connect with [REDACTED]'));
  const file = readFileSync(join(directory, 'workflow-source-credentials.json'), 'utf8');
  assert.equal(file.includes('sesame') || log().includes('sesame'), false);

  await user.clicks('退出登录');
  await user.sees('确定退出登录？');
  // The harness is stopped by the sign-out, so this request comes from the test.
  const { RAVK_WORKFLOW_SOURCES_PORT, RAVK_WORKFLOW_SOURCES_TOKEN } = environment;
  const waiting = fetch(
    `http://127.0.0.1:${RAVK_WORKFLOW_SOURCES_PORT}/v1/workflow-sources/state`,
    {
      method: 'POST',
      headers: { authorization: `Bearer ${RAVK_WORKFLOW_SOURCES_TOKEN}` },
      body: JSON.stringify({ since: version }),
    },
  );
  await user.clicks('退出登录');
  assert.deepEqual(await (await waiting).json(), { identity: null, version: version + 1 });
});

test('starts the agent although an optional server does not start', async (t) => {
  // Every stack also contains this code, as the address of its module. The pattern must not match
  // itself.
  const failing = `
    import { Server } from 'node:net';
    const { listen } = Server.prototype;
    Server.prototype.listen = function (...values) {
      if (/startOptional[S]erver/.test(new Error().stack)) {
        throw Object.assign(new Error('listen'), { code: 'EMFILE' });
      }
      return listen.apply(this, values);
    };`;
  const { launch, log } = await startSignedInApp(t, {
    NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(failing)}`,
  });
  const { RAVK_MY_FILES_PORT, RAVK_WORKFLOW_SOURCES_PORT } = launch().environment;
  assert.deepEqual(
    [RAVK_MY_FILES_PORT !== undefined, RAVK_WORKFLOW_SOURCES_PORT],
    [true, undefined],
  );
  assert.match(log(), /\[workflows\] source RPC did not start; error=EMFILE/);
});
