import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createSignal } from '../../common/signal.ts';
import { createChromeBridge } from './bridge.ts';
import { originOfExtension } from './extensions.ts';
import type { HostLink } from './host-link.ts';
import type { ChromeProfileInfo } from './status.ts';

const IDS = { offline: 'a'.repeat(32), store: 'b'.repeat(32) };
const HELLO = {
  type: 'hello',
  protocol: 2,
  extensionVersion: '1.0.0',
  chromeVersion: '156.0',
  profileId: 'aaaaaaaa',
};

const fail = (error: unknown) => {
  throw error;
};

function openBridge(t: TestContext, known?: ChromeProfileInfo) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  const saved: ChromeProfileInfo[] = [];
  const bridge = createChromeBridge({
    extensionIds: IDS,
    extensionDirectory: '/extension',
    extensionVersion: HELLO.extensionVersion,
    hostName: 'host',
    deskVersion: '1.2.3',
    installation: {
      check: async () => 'installed',
      install: async () => ({ ok: false, code: 'write-failed' }),
    },
    readPolicies: async () => [],
    designation: {
      load: async () => known,
      save: async (profile) => void saved.push(profile),
    },
    log() {},
  });

  /** Creates a link to an extension, which sends `hello` if there is one. */
  function connect(hello?: object, origin = originOfExtension(IDS.offline)) {
    const messages = createSignal<[unknown]>(fail);
    const closing = createSignal<[]>(fail);
    const heard: Record<string, unknown>[] = [];
    let closed = false;
    const link: HostLink = {
      send: (value) => void heard.push(Object(value)),
      onMessage: messages.subscribe,
      onClose: closing.subscribe,
      close() {
        closed = true;
        closing.emit();
      },
      get closed() {
        return closed;
      },
      callerOrigin: origin,
    };
    bridge.acceptHost(link);
    if (hello) messages.emit(hello);
    return { link, heard, say: messages.emit };
  }
  return { bridge, connect, saved };
}

test('accepts only the current version of our own extension', (t) => {
  const { bridge, connect } = openBridge(t);
  const cases = [
    [{ ...HELLO, profileId: 'short' }, undefined, 'bad-hello', undefined],
    [HELLO, originOfExtension('c'.repeat(32)), 'bad-hello', undefined],
    [{ ...HELLO, protocol: 1 }, undefined, 'protocol-mismatch', 'extension-outdated'],
    [
      { ...HELLO, extensionVersion: '1.0.1' },
      undefined,
      'extension-outdated',
      'extension-outdated',
    ],
  ] as const;
  for (const [hello, origin, reason, problem] of cases) {
    const { link, heard } = connect(hello, origin);
    assert.equal(heard[0]?.reason, reason);
    assert.equal(link.closed, true);
    assert.equal(bridge.status().problem, problem);
  }
  // The Chrome Web Store updates its copy itself.
  const { heard } = connect({ ...HELLO, extensionVersion: '1.0.1' }, originOfExtension(IDS.store));
  assert.equal(heard[0]?.type, 'welcome');
  assert.equal(bridge.status().problem, undefined);
  assert.equal(bridge.status().bothCopies, true);

  const silent = connect();
  t.mock.timers.tick(10_000);
  assert.equal(silent.link.closed, true);
  assert.equal(silent.heard.length, 0);
});

test('accepts one Chrome profile until the user chooses another', (t) => {
  const { bridge, connect, saved } = openBridge(t);
  const first = connect(HELLO);
  const other = { ...HELLO, profileId: 'bbbbbbbb' };
  assert.equal(connect(other).heard[0]?.reason, 'busy');
  assert.equal(bridge.status().otherProfiles?.[0]?.profileId, 'bbbbbbbb');

  assert.equal(bridge.switchProfile('bbbbbbbb').ok, true);
  assert.equal(first.link.closed, true);
  assert.equal(connect(HELLO).heard[0]?.reason, 'busy');
  assert.equal(connect(other).heard[0]?.type, 'welcome');
  assert.equal(bridge.renameProfile('bbbbbbbb', '  Work \n Chrome ').ok, true);
  assert.equal(saved.at(-1)?.name, 'Work Chrome');
  for (const name of ['x'.repeat(41), undefined]) {
    const refused = { ok: false, code: 'invalid-name' };
    assert.deepEqual(bridge.renameProfile('bbbbbbbb', name), refused);
  }
});

test('remembers the designated profile after a restart', async (t) => {
  const { bridge, connect } = openBridge(t, { profileId: 'bbbbbbbb' });
  await bridge.restore();
  assert.equal(connect(HELLO).heard[0]?.reason, 'busy');
});

test('matches responses to requests, and rejects open requests when the extension disconnects', async (t) => {
  const { bridge, connect } = openBridge(t);
  const { heard, say } = connect(HELLO);
  const connection = bridge.current();
  assert.ok(connection);
  const [one, two] = [
    connection.request('tabs.list'),
    connection.request('tabs.focus', { tabId: 1 }),
  ];
  assert.deepEqual(heard.at(-1), {
    type: 'request',
    id: 2,
    method: 'tabs.focus',
    params: { tabId: 1 },
  });
  say({ type: 'response', id: 2, error: { code: 'tab-gone' } });
  say({ type: 'response', id: 9, result: 'nobody asked' });
  say({ type: 'response', id: 1, result: 'tabs' });
  assert.equal(await one, 'tabs');
  await assert.rejects(two, { code: 'tab-gone' });

  await assert.rejects(connection.request('big', { text: 'x'.repeat(1024 * 1024) }), {
    code: 'request-too-large',
  });
  const left = assert.rejects(connection.request('slow'), { code: 'extension-disconnected' });
  // The same profile connects again and replaces its old link, whose end changes nothing.
  const again = connect(HELLO);
  await left;
  assert.equal(again.heard[0]?.type, 'welcome');
  assert.equal(bridge.status().state, 'connected');
});
