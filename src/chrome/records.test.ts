import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHROME_CALLER_META_KEY, parseChromeCaller } from './caller.ts';
import { parseChromeTabList } from './tab-info.ts';

test('refuses a caller without a session id, and leaves out other invalid members', () => {
  const caller = (record: object) => parseChromeCaller({ [CHROME_CALLER_META_KEY]: record });
  for (const sessionId of [undefined, '', 7, 'x'.repeat(257)]) {
    assert.equal(caller({ sessionId }), undefined);
  }
  const broken = { title: ' \n ', turn: 2.5, workspace: '/'.repeat(4097), fullAccess: 'true' };
  assert.deepEqual(caller({ sessionId: 's', automation: 1, ...broken }), {
    sessionId: 's',
    automation: false,
  });
  assert.equal(caller({ sessionId: 's', title: ` a  b\n${'c'.repeat(300)}` })?.title?.length, 200);
});

test('leaves out listed tabs without a valid id', () => {
  const tabs = [
    { tabId: '1' },
    { tabId: 2, active: 'yes', blocked: false },
    { tabId: 3, url: 'a' },
  ];
  assert.deepEqual(parseChromeTabList({ tabs }), [
    { tabId: 2, url: '', title: '' },
    { tabId: 3, url: 'a', title: '' },
  ]);
  assert.deepEqual(parseChromeTabList(tabs), []);
});

test('removes the text fragment from the address of a tab', () => {
  const addresses = {
    'http://a.test/#:~:text=tea': 'http://a.test/',
    'http://a.test/#top:~:text=tea': 'http://a.test/#top',
    'http://a.test/:~:?b#top': 'http://a.test/:~:?b#top',
    'http://a.test/#': 'http://a.test/#',
  };
  for (const [url, expected] of Object.entries(addresses)) {
    assert.equal(parseChromeTabList({ tabs: [{ tabId: 1, url }] })[0]?.url, expected);
  }
});
