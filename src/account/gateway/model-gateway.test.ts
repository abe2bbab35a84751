import assert from 'node:assert/strict';
import { test } from 'node:test';
import { issueAccessToken } from '../../../peers/common/access-token.ts';
import { TEST_USERS } from '../../../peers/common/test-users.ts';
import { startGateway } from '../../../peers/gateway/main.ts';
import { resolveEnvironment } from '../../common/environment.ts';
import { createScriptedSession, SIGNED_IN } from '../test-session.ts';
import { createModelGateway } from './model-gateway.ts';
import { gatewayBaseUrl } from './start-broker.ts';

test("offers a new harness the signed-in user's models, and knows when the running one is outdated", async (t) => {
  t.mock.method(console, 'warn', () => {});
  const server = await startGateway();
  t.after(server.stop);
  const { session, change } = createScriptedSession({ status: 'signed-out', reason: 'no-session' });
  const [user] = TEST_USERS;
  assert.ok(user);
  let sessionIsReady = Promise.resolve();
  const start = async (chosenGatewayUrl?: string) => {
    const gateway = createModelGateway({
      session: {
        ...session,
        async getAccessToken() {
          const { status } = session.getState();
          await sessionIsReady;
          return status === 'signed-in' ? issueAccessToken(user, 60) : null;
        },
      },
      environment: resolveEnvironment('development', {
        authOrigin: '',
        appOrigin: '',
        gatewayUrl: server.origin,
        updateOrigin: null,
        clientId: '',
        ports: { harness: 0, broker: 0 },
      }),
      chosenGatewayUrl,
      locale: () => 'en',
      onBilledRequestEnd: () => {},
      log: () => {},
    });
    t.after(gateway.stop);
    await Promise.all([gateway.refreshCatalog(), gateway.refreshCatalog()]);
    return gateway;
  };

  const gateway = await start();
  assert.equal(gateway.gatewayBrokerConnection(), undefined);
  assert.equal(gateway.harnessNeedsRespawn(), false);
  change(SIGNED_IN);
  await gateway.refreshCatalog();
  assert.ok(gateway.server, 'reading the address must not count as starting a harness');
  assert.equal(gateway.harnessNeedsRespawn(), true);
  const connection = gateway.gatewayBrokerConnection();
  assert.deepEqual(
    connection?.models.map(({ id }) => id),
    ['orvane-swift', 'orvane-deep'],
  );
  await gateway.refreshCatalog();
  assert.equal(gateway.harnessNeedsRespawn(), false);

  // The next user has the same models, but the former user's harness can no longer reach them.
  change({ status: 'signed-out', reason: 'signed-out' });
  const { promise, resolve } = Promise.withResolvers<void>();
  sessionIsReady = promise;
  const late = gateway.refreshCatalog();
  sessionIsReady = Promise.resolve();
  change(SIGNED_IN);
  await gateway.refreshCatalog();
  resolve();
  await late;
  assert.equal(gateway.catalogOutcome()?.kind, 'ok');
  assert.equal(gateway.harnessNeedsRespawn(), true);
  assert.notEqual(gateway.gatewayBrokerConnection()?.token, connection?.token);

  server.play('web-page', 1);
  await gateway.refreshCatalog();
  assert.equal(gateway.gatewayBrokerConnection(), undefined);
  assert.deepEqual(gateway.catalogOutcome(), { kind: 'unreachable' });

  const invalid = await start('file:///etc');
  assert.equal(invalid.catalogOutcome(), undefined);
  assert.equal(invalid.gatewayBrokerConnection(), undefined);
});

test('prefers the configured gateway address to the deployed one', () => {
  assert.equal(gatewayBaseUrl(undefined, null), 'http://127.0.0.1:3100');
  assert.equal(gatewayBaseUrl(undefined, 'https://gateway.test/'), 'https://gateway.test');
  assert.equal(
    gatewayBaseUrl('http://near.test/v2//', 'https://gateway.test'),
    'http://near.test/v2',
  );
  for (const address of ['', 'ftp://near.test', 'https://']) {
    assert.throws(() => gatewayBaseUrl(address, null), /ZAVRO_GATEWAY_URL is /);
  }
});
