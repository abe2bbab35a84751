import assert from 'node:assert/strict';
import { test } from 'node:test';
import { foreignSignInHost } from './foreign-sign-in.ts';

test('trusts a sign-in page only on the host of the connector, or below it', () => {
  for (const [connector, signIn, foreign] of [
    ['shop.test', 'shop.test', false],
    ['shop.test', 'SHOP.test:443', false],
    ['shop.test', 'login.shop.test', false],
    ['shop.test', 'workshop.test', true],
    // Many providers host the sites of all customers below their own domain.
    ['tools.provider.test', 'provider.test', true],
    ['tools.provider.test', 'bank.provider.test', true],
    ['evil.co.uk', 'bank.co.uk', true],
    ['shop.test', 'shop.test@bank.test', true],
    ['shop.test', 'bank.test/shop.test', true],
    // On this computer, each port can belong to another program.
    ['localhost:8000', 'localhost:9000', true],
  ] as const) {
    const own = `https://${connector}/own`;
    const other = `https://${signIn}`;
    for (const endpoints of [
      { authorizationEndpoint: other, tokenEndpoint: own },
      { authorizationEndpoint: own, tokenEndpoint: other },
    ]) {
      const host = foreignSignInHost(own, endpoints);
      assert.equal(host, foreign ? new URL(other).host : undefined, `${connector} ${signIn}`);
    }
  }
});
