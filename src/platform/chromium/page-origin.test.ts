import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { createSimulatedUser } from '../../../peers/simulated-user/simulated-user.ts';
import { build } from '../../../scripts/build.ts';
import { processesOf } from '../../../tests/support/processes.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createTestBrowser, openSite } from './test-browser.ts';

await build();
const site = await openSite();
const browser = createTestBrowser({ pageOrigin: site.origin });
const user = createSimulatedUser(browser.profileDirectory);
before(() => browser.host.start());
after(async () => {
  await browser.end();
  site.close();
});

const renderers = () =>
  processesOf(browser.profileDirectory)
    .filter(({ commandLine }) => commandLine.includes('--type=renderer'))
    .map(({ id }) => id);

test('starts the first page of a server in the process of the splash page', async (t) => {
  const { page } = browser.openFor(t);
  const splash = pathToFileURL(`${browser.ownPagesDirectory}/splash.html`).href;
  await page.load(splash);
  assert.equal(page.address, splash);
  assert.deepEqual(site.requests, []);
  const ownAddress = String(await user.evaluate('location.href'));
  const before = renderers();

  await page.load(`${site.origin}/work`);
  assert.equal(page.address, `${site.origin}/work`);
  assert.deepEqual(
    renderers().filter((id) => !before.includes(id)),
    [],
  );

  await user.evaluate(`history.pushState(null, '', '${ownAddress}')`);
  await eventually(() => page.address === ownAddress);
  // A page cannot pass for one of the app.
  const answer = `fetch('${ownAddress}').then(() => 'read', () => 'refused')`;
  assert.equal(await user.evaluate(answer), 'refused');

  await page.load(splash);
  assert.equal(page.address, splash);
  assert.notEqual(await user.evaluate('location.origin'), site.origin);
});
