import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agentNavigationBlock } from './address-policy.ts';
import {
  agentFrameNavigationBlock,
  isAllowedGuestNavigation,
  leaseFromBootstrapUrl,
  shouldCancelAgentRequest,
  shouldCancelGuestRequest,
} from './guest-addresses.ts';

const SERVICES = ['http://127.0.0.1:43130/?token=x', 'http://127.0.0.1:43132/v1'];

test('lets the agent open websites, but this computer under no name', () => {
  const cases = {
    'https://shop.test/a?b#c': undefined,
    'http://10.0.0.8/': undefined,
    'https://localhost.shop.test/': undefined,
    'http://128.0.0.1/': undefined,
    'http://127.shop.test/': undefined,
    'shop.test': 'invalid-url',
    'file:///etc/passwd': 'scheme',
    'javascript:alert(1)': 'scheme',
    'about:blank': 'scheme',
    'https://ann@shop.test/': 'credentials',
    'https://:word@shop.test/': 'credentials',
    'http://localhost:43130/': 'desk-service',
    'http://[::1]:43132/': 'desk-service',
  };
  for (const [address, reason] of Object.entries(cases)) {
    assert.equal(agentNavigationBlock(address, SERVICES), reason, address);
  }
  const own =
    'localhost LocalHost. a.localhost localhost.localdomain ip6-localhost 127.0.0.1 127.1 127.8.9.10 ' +
    '2130706433 0x7f.1 0177.0.0.1 127.0.0.1. 0.0.0.0 0 1２7.0.0.1 %6c%6fcalhost ' +
    '[::1] [0:0:0:0:0:0:0:1] [::] [::ffff:127.0.0.1] [::ffff:7f01:203] [::127.0.0.1] [::ffff:0.0.0.0]';
  for (const host of own.split(' ')) {
    assert.equal(agentNavigationBlock(`http://${host}:8080/`, SERVICES), 'loopback', host);
  }
});

test("allows local documents in frames of an agent's tab, and only the bootstrap address in the tab itself", () => {
  const cases: readonly (readonly [address: string, inTab?: string, inFrame?: string])[] = [
    ['about:blank#lease'],
    ['about:blank', 'scheme'],
    ['data:text/html,a', 'scheme'],
    ['https://shop.test/'],
    ['http://localhost/', 'loopback', 'loopback'],
    ['file:///etc/passwd', 'scheme', 'scheme'],
    ['', 'invalid-url', 'invalid-url'],
  ];
  for (const [address, inTab, inFrame] of cases) {
    assert.equal(agentFrameNavigationBlock(address, true, SERVICES), inTab, address);
    assert.equal(agentFrameNavigationBlock(address, false, SERVICES), inFrame, address);
  }
  assert.equal(leaseFromBootstrapUrl('about:blank#lease'), 'lease');
  assert.equal(leaseFromBootstrapUrl('about:blank#'), undefined);
  assert.equal(leaseFromBootstrapUrl('https://shop.test/about:blank#lease'), undefined);
});

test("lets the user's tabs reach this computer except the app's services, but not the agent's tabs", () => {
  const cases: readonly (readonly [address: string, user: boolean, agent: boolean])[] = [
    ['https://shop.test/', true, true],
    ['wss://shop.test/', true, true],
    ['data:,a', true, true],
    ['blob:https://shop.test/1', true, true],
    ['http://localhost:5173/', true, false],
    ['ws://127.0.0.1:5173/', true, false],
    ['ws://localhost:43130/', false, false],
    ['wss://ann:word@shop.test/', false, false],
    ['file:///etc/passwd', false, false],
    ['chrome://settings/', false, false],
    ['nonsense', false, false],
  ];
  for (const [address, user, agent] of cases) {
    assert.equal(!shouldCancelGuestRequest(address, SERVICES), user, address);
    assert.equal(!shouldCancelAgentRequest(address, SERVICES), agent, address);
  }
  assert.equal(isAllowedGuestNavigation('http://localhost:5173/', SERVICES), true);
  for (const address of [
    'http://localhost:43132/',
    'https://ann@shop.test/',
    'data:,a',
    'ws://a/',
  ]) {
    assert.equal(isAllowedGuestNavigation(address, SERVICES), false, address);
  }
});
