import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { listen } from '../../../peers/common/listen.ts';
import { startWebSites } from '../../../peers/web-sites/main.ts';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createTestBrowser, openSite } from '../../platform/chromium/test-browser.ts';
import type { GuestFilterFacts } from './guest-filter.ts';

test("blocks every way from the agent's page to this computer", async (t) => {
  await build();
  const sites = await startWebSites();
  t.after(sites.stop);
  // Treats these pages as if they came from the web.
  const publicAddresses = `--ip-address-space-overrides=${new URL(sites.origin).host}=public`;
  const browser = createTestBrowser({
    extraArguments: [...sites.browserArguments, publicAddresses],
  });
  t.after(browser.end);
  const own = await openSite();
  t.after(own.close);
  await browser.host.start();
  const script = readFileSync(join(browser.ownPagesDirectory, 'guest-filter.js'), 'utf8');
  const facts: GuestFilterFacts = { tabOf: 'agent', protectedUrls: [] };
  const guest = await browser.open().openGuest({ partition: 'agent', filter: { script, facts } });
  const refusals: string[] = [];

  await guest.load('http://shop.test/form');
  guest.onRefused(({ resource, reason }) => refusals.push(`${resource} ${reason}`));
  const { port } = new URL(own.origin);
  const hosts = ['127.0.0.1', 'localhost.', '2130706433', '[::ffff:127.0.0.1]', '0.0.0.0'];
  const addresses = hosts.map((host) => `http://${host}:${port}/`);
  const moved = `http://shop.test/moved?to=${encodeURIComponent(own.origin)}`;
  for (const address of [...addresses, moved]) {
    await assert.rejects(guest.load(address), { code: 'ERR_BLOCKED_BY_CLIENT' }, address);
    assert.deepEqual(refusals.splice(0), ['main-frame loopback'], address);
  }
  await assert.rejects(guest.load('http://ann:word@shop.test/'), { code: 'ERR_BLOCKED_BY_CLIENT' });
  assert.deepEqual(refusals.splice(0), ['main-frame credentials']);

  await guest.load('http://shop.test/');
  const devTools = await guest.openDevTools();
  const expression = `new WebSocket('ws://127.0.0.1:${port}/');
    document.body.innerHTML = '<iframe src="${own.origin}"></iframe>';`;
  await devTools.send('Runtime.evaluate', { expression });
  await eventually(() => refusals.length === 2);
  assert.deepEqual(refusals.sort(), ['sub-frame loopback', 'websocket address']);
  assert.deepEqual(own.requests, []);

  // The filter does not see this request.
  let connections = 0;
  const server = createServer((socket) => {
    connections += 1;
    socket.destroy();
  });
  t.after(() => server.close());
  const relay = `turn:127.0.0.1:${await listen(server)}?transport=tcp`;
  await devTools.send('Runtime.evaluate', {
    awaitPromise: true,
    expression: `new Promise((resolve) => {
      const iceServers = [{ urls: '${relay}', username: 'a', credential: 'b' }];
      const call = new RTCPeerConnection({ iceServers });
      call.onicegatheringstatechange = () => call.iceGatheringState === 'complete' && resolve();
      call.createDataChannel('a');
      call.setLocalDescription();
    })`,
  });
  assert.equal(connections, 0);
});
