import assert from 'node:assert/strict';

import { EventEmitter, on } from 'node:events';
import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith, readText } from '../../../tests/support/folder.ts';
import type { Language } from '../../common/language.ts';
import type { WebImportViewModel } from '../page-api.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import { createWebImport } from './web-import.ts';
import { buildWebImportViewModel, describeSkippedPaths } from './web-import-page.ts';

/** Offers an import to a user with one session in the web version. */
function openOffer(t: TestContext, signal?: AbortSignal) {
  const folder = folderWith(t, { 'web/sessions/one/x': '' });
  const pages = new EventEmitter();
  const drawn = on(pages, 'page');
  const core = createTestCoreServices({}, folder);
  const { windowContent } = core;
  windowContent.onChanged(
    () => windowContent.top && pages.emit('page', windowContent.top.page.query.state),
  );
  const offer = createWebImport(core, join(folder, 'web'));
  const decision = join(folder, 'harness/.web-import-decision.json');
  return {
    folder,
    windowContent,
    offer,
    asked: offer.maybeImportWebHome(signal),
    nextPage: async (): Promise<WebImportViewModel> => JSON.parse((await drawn.next()).value?.[0]),
    decision: () =>
      existsSync(decision) ? JSON.parse(readText(decision, '')).decision : undefined,
  };
}

test('offers a failed import again, with the reason', async (t) => {
  const { folder, windowContent, offer, asked, nextPage, decision } = openOffer(t);
  assert.equal((await nextPage()).notice, undefined);
  renameSync(join(folder, 'web'), join(folder, 'away'));
  offer.resolveWebImportAction('import');
  assert.equal((await nextPage()).notice, 'source is not a Harness home');
  renameSync(join(folder, 'away'), join(folder, 'web'));
  offer.resolveWebImportAction('import');
  offer.resolveWebImportAction('skip');
  // The same page shows the progress of the import.
  assert.equal(windowContent.top?.slot, 'import question');
  assert.equal(await asked, true);
  assert.equal(windowContent.top, undefined);
  assert.equal(decision(), 'imported');
  assert.equal(await offer.maybeImportWebHome(), false);
});

test('offers the import again until the user has decided', async (t) => {
  const quit = openOffer(t);
  await quit.nextPage();
  await quit.offer.stop();
  const launch = new AbortController();
  const abandoned = openOffer(t, launch.signal);
  await abandoned.nextPage();
  launch.abort();
  for (const { asked, decision, windowContent } of [quit, abandoned]) {
    assert.equal(await asked, true);
    assert.equal(decision(), undefined);
    assert.equal(windowContent.top, undefined);
  }
});

test('describes what was found, with correct plurals in both languages', () => {
  const found = { sessionCount: 1, workspaceCount: 2, presetCount: 0, hasCredentials: false };
  const describe = (locale: Language, plugins: readonly string[]) => {
    const preview = { ...found, plugins };
    const model = buildWebImportViewModel({ productName: 'Orvane AI', locale, preview });
    return [...model.stats, model.pluginsLabel].join(', ');
  };
  assert.equal(
    describe('en', ['notes']),
    '1 session, 2 workspaces, 0 custom presets, No model credentials found, 1 community plugin will be reinstalled',
  );
  assert.equal(describe('zh', []), '1 个会话, 2 个工作区, 0 个自定义 Preset, 未检测到模型密钥, ');
  const missing = Array.from({ length: 12 }, (_, index) => `sessions/${index}`);
  const { message, detail } = describeSkippedPaths(missing, 'en');
  assert.equal(message, '12 items could not be read or imported');
  assert.match(detail, /:\nsessions\/0\n(.*\n){9}…$/);
});
