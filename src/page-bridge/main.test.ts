import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { eventually } from '../../tests/support/until.ts';
import { showAbout } from '../shell/channels.ts';
import { isPluginLoadError } from './boot-failure.ts';
import { createTestPages } from './test-page.ts';

const { person, requests, open } = await createTestPages();

test('About tells both versions until it is closed, and leads on to a check for updates', async (t) => {
  const asked: string[] = [];
  requests.handle('updates:check', () => asked.push('check'));
  const page = await open(t, '<input autofocus>', ['--zavro-environment=staging']);
  const info = { desktopVersion: '0.1.986', harnessVersion: '0.2.2-rc.1', locale: 'zh' } as const;

  page.push(showAbout, info);
  await person.sees('关于 Orvane AI Staging');
  await person.sees('内置 Harness 版本：0.2.2-rc.1');
  page.push(showAbout, { ...info, locale: 'en' });
  await person.sees('Orvane AI Staging version: 0.1.986');
  await person.presses('Escape');
  await person.types('back');
  assert.equal(await person.evaluate('document.querySelector("input").value'), 'back');

  page.push(showAbout, { ...info, locale: 'en' });
  await person.clicks('Check for updates');
  await eventually(() => asked.length === 1);
  assert.ok(!(await person.text()).includes('0.1.986'));
});

/** A page that fails, and what the app is told of it: how long after the page's last failure, and what. */
async function openFailingPage(t: TestContext, html: string) {
  const reports: string[] = [];
  requests.handle('harness:boot-failure', (_sender, [text]) => {
    reports.push(String(text));
    return { ok: true };
  });
  await open(t, html);
  return reports;
}

test('plugins that fail one after the other are reported together, and once', async (t) => {
  const reports = await openFailingPage(
    t,
    `<div data-ravk-sidebar-root></div><script>
      const fail = (text) => Promise.reject(new Error(text));
      const fails = ['failed to import   LOADER entry', 'Failed to import\\nloader entry "notes"', 'failed to import   LOADER entry'];
      fails.forEach((text, index) => setTimeout(() => { globalThis.last = Date.now(); fail(text); }, index * 300));
      setTimeout(() => fail('failed to import loader entry, again'), 1500);
    </script>`,
  );
  await eventually(() => reports.length > 0);
  const quiet = Date.now() - Number(await person.evaluate('last'));
  assert.ok(quiet >= 400 && quiet < 900, `${quiet} ms`);
  await person.evaluate('new Promise((resolve) => setTimeout(resolve, 1500))');
  assert.deepEqual(reports, [
    'failed to import   LOADER entry\nFailed to import\nloader entry "notes"',
  ]);
});

test('what the page says of its own failure is reported, until it has begun', async (t) => {
  const boot = '<pre data-ravk-boot>Failed to load plugins\n\n   team-calendar  </pre>';
  const reports = await openFailingPage(t, boot);
  await eventually(() => reports.length > 0);
  assert.deepEqual(reports, ['Failed to load plugins\nteam-calendar']);

  const later = await openFailingPage(t, '<div data-ravk-sidebar-root></div>');
  await person.evaluate(`document.body.append('begun'), new Promise(requestAnimationFrame)`);
  await person.evaluate(`document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(boot)})`);
  await person.evaluate('new Promise((resolve) => setTimeout(resolve, 600))');
  assert.deepEqual(later, []);
});

test('only errors of plugins that do not load count', () => {
  const cases: readonly (readonly [error: unknown, counts: boolean])[] = [
    ['client-modules: bundle\n script notes.js failedtoload', true],
    ['client-modules: bundle script notes.js\nfailed to load', false],
    [new Error('client-modules: "notes" missed the module table'), true],
    [{ reason: { message: 'Failed to Import Loader Entry' } }, true],
    [{ reason: new Error('Failed to import loader entry') }, true],
    [{ message: 'other', reason: 'failed to import loader entry' }, false],
    [undefined, false],
  ];
  for (const [error, counts] of cases) assert.equal(isPluginLoadError(error), counts);
});
