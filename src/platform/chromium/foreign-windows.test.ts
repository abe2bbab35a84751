import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { closeForeignWindows } from './foreign-windows.ts';
import { OUTER_ORIGIN } from './outer-server.ts';
import type { ProtocolSession } from './protocol.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const opened: string[] = [];
const browser = createTestBrowser({ openElsewhere: (address) => opened.push(address) });
before(() => browser.host.start());
after(() => browser.end());

test('closes windows that somebody else opens, before they load anything', async (t) => {
  const site = await openSite();
  t.after(() => site.close());
  let reopened = 0;
  browser.host.onReopened(() => {
    reopened += 1;
  });
  const window = browser.openFor(t);
  await window.page.load(`${site.origin}/own`);

  const [port] = readFileSync(join(browser.profileDirectory, 'DevToolsActivePort'), 'utf8').split(
    '\n',
  );
  const openTab = (address: string) =>
    fetch(`http://127.0.0.1:${port}/json/new?${address}`, { method: 'PUT' });
  await openTab(`${site.origin}/link`);
  await openTab('about:blank');
  await openTab('file:///report.html');
  await openTab(OUTER_ORIGIN);
  await eventually(() => reopened === 1);
  assert.deepEqual(opened, [`${site.origin}/link`, '', 'file:///report.html']);

  await eventually(async () => {
    const targets: unknown = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
    return Array.isArray(targets) && targets.every(({ type }) => type !== 'page');
  });
  assert.deepEqual(site.requests, ['/own']);
  assert.equal(window.destroyed, false);
});

test('closes every link that the user opens, but stops if one address comes back again and again', () => {
  const closed: unknown[] = [];
  const listeners = new Map<string, (event: object) => void>();
  const session = {
    on: (name: string, listener: (event: object) => void) => void listeners.set(name, listener),
    tell: (_method: string, { targetId }: { targetId: string }) => void closed.push(targetId),
  };
  closeForeignWindows(session as unknown as ProtocolSession, {
    isLaunching: () => false,
    onForeignWindow() {},
  });
  const open = (url: string, targetId: string) =>
    listeners.get('Target.targetCreated')?.({ targetInfo: { targetId, type: 'page', url } });
  for (const id of ['a', 'b', 'c', 'd', 'e']) open(`https://${id}.test/`, id);
  for (const id of ['1', '2', '3', '4']) open('https://loop.test/', id);
  assert.deepEqual(closed, ['a', 'b', 'c', 'd', 'e', '1', '2', '3']);
});
