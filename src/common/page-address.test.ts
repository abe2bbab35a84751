import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describePageUrl, isAllowedServerAddress } from './page-address.ts';

test('describes a page for the log without its query, and an external one only by its host', () => {
  const cases: readonly (readonly [string, boolean, string])[] = [
    ['http://127.0.0.1:43130/a?token=x#y', false, 'url=http://127.0.0.1:43130/a'],
    ['file:///opt/splash.html?theme=dark', false, 'url=file:///opt/splash.html'],
    ['about:blank', false, 'url=about:blank'],
    ['about:blank', true, 'source=sidebar-browser scheme=about:'],
    ['https://bank.test:8443/account?id=1', false, 'source=external host=bank.test'],
    ['not an address', true, 'source=sidebar-browser url=[unparseable]'],
    ['', false, ''],
  ];
  for (const [raw, guest, expected] of cases)
    assert.equal(describePageUrl(raw, { guest }), expected);
});

test('accepts addresses on this computer only from an app server on this computer', () => {
  const local = [
    '127.0.0.1',
    '127.1',
    '2130706433',
    '0.0.0.0',
    '[::1]',
    '[::]',
    '[::ffff:127.0.0.1]',
    'LOCALHOST',
    'localhost.',
    'a.localhost',
  ];
  const remote = ['files.test', '127.0.0.1.test', 'localhost.test', '10.0.0.1', '[fe80::1]'];
  for (const host of [...local, ...remote]) {
    const address = new URL(`https://${host}:9000/file`);
    assert.equal(isAllowedServerAddress(address, 'https://app.test'), remote.includes(host), host);
    assert.equal(isAllowedServerAddress(address, 'http://127.0.0.1:8080'), true, host);
  }
});
