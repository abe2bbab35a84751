import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { build } from '../../../scripts/build.ts';
import { eventually } from '../../../tests/support/until.ts';
import { OUTER_ORIGIN } from './outer-server.ts';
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
