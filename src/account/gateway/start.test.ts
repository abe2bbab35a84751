import assert from 'node:assert/strict';
import { test } from 'node:test';
import { issueAccessToken } from '../../../peers/common/access-token.ts';
import { PEOPLE } from '../../../peers/common/people.ts';
import { startGateway } from '../../../peers/gateway/main.ts';
import { resolveEnvironment } from '../../common/environment.ts';
import {
  gatewayBaseUrl,
  gatewayBrokerConnection,
  startGatewayBroker,
  syncGatewayCatalogAfterSignIn,
} from './start.ts';

test('a harness gets the models of whoever is signed in when it starts', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const gateway = await startGateway();
  t.after(gateway.stop);
  let token: string | null = null;
  const start = (chosenGatewayUrl?: string) =>
    startGatewayBroker({
      session: {
        getAccessToken: async () => token,
        refreshAccessToken: async () => token,
        subscribe: () => () => {},
      },
      environment: resolveEnvironment('development', {
        authOrigin: '',
        appOrigin: '',
        gatewayUrl: gateway.origin,
        updateOrigin: null,
        clientId: '',
        ports: { harness: 0, broker: 0 },
      }),
      chosenGatewayUrl,
      locale: () => 'en',
      log: () => {},
    });

  const broker = await start();
  t.after(() => broker?.stop());
  assert.ok(broker?.info);
  assert.equal(gatewayBrokerConnection(broker), undefined);

  const [person] = PEOPLE;
  assert.ok(person);
  token = issueAccessToken(person, 60);
  assert.equal(await syncGatewayCatalogAfterSignIn(broker), true);
  assert.equal(await syncGatewayCatalogAfterSignIn(broker), false);
  const { models, ...server } = gatewayBrokerConnection(broker) ?? {};
  assert.deepEqual(server, { port: broker.info.port, token: broker.info.localToken });
  assert.deepEqual(
    models?.map(({ id }) => id),
    ['orvane-swift', 'orvane-deep'],
  );

  gateway.play('web-page', 1);
  assert.equal(await syncGatewayCatalogAfterSignIn(broker), true);
  assert.equal(gatewayBrokerConnection(broker), undefined);

  assert.equal(await start('file:///etc'), undefined);
  assert.equal(gatewayBrokerConnection(undefined), undefined);
  assert.equal(await syncGatewayCatalogAfterSignIn(undefined), false);
});

test('the gateway of a run is the chosen one, else the deployed one', () => {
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
