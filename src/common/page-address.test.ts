import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describePageUrl } from './page-address.ts';

test('a page address in a log shows no query, and of a foreign page only its host', () => {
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
