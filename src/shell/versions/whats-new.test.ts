import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith, readText } from '../../../tests/support/folder.ts';
import { createWhatsNewService } from './whats-new.ts';

const STATE = 'whats-new.json';

function installation(t: TestContext, files: Readonly<Record<string, string>>) {
  const folder = folderWith(t, files);
  const run = (appVersion: string) =>
    createWhatsNewService({
      appVersion,
      directory: join(folder, 'notes'),
      statePath: join(folder, STATE),
      log() {},
    });
  return { run, state: () => JSON.parse(readText(folder, STATE)).acknowledgedVersion };
}

test('shows no release notes to a new user, and those of the next version until they are dismissed', async (t) => {
  const { run, state } = installation(t, {
    'notes/1.4.0.en.md': 'old',
    'notes/1.5.0.zh.md': '\n新 \n',
    'notes/1.5.0.en.md': 'x'.repeat(64 * 1024 + 1),
  });
  await run('1.4.0').seedFreshInstall();
  assert.equal(await run('1.4.0').read(), null);

  const updated = run('1.5.0');
  await updated.seedFreshInstall();
  assert.deepEqual(await updated.read(), { version: '1.5.0', zh: '新', en: null });
  assert.equal(await updated.acknowledge('1.4.0'), false);
  assert.equal(state(), '1.4.0');
  assert.equal(await updated.acknowledge('1.5.0'), true);
  assert.equal(await updated.read(), null);
});

test("uses the release's notes for a prerelease, and none for an unknown version format", async (t) => {
  const { run } = installation(t, { 'notes/1.4.0.en.md': 'new', 'notes/1.4.0-beta.2.en.md': ' ' });
  assert.equal((await run('1.4.0-beta.2').read())?.version, '1.4.0');
  assert.equal(await run('1.4.0+build').read(), null);
  assert.equal(await run('../notes/1.4.0').read(), null);
});

test('hides the notes if the saved state is damaged', async (t) => {
  const { run, state } = installation(t, { 'notes/1.4.0.en.md': 'new', [STATE]: '{' });
  const service = run('1.4.0');
  await service.seedFreshInstall();
  assert.equal(await service.read(), null);
  assert.throws(state);
  assert.equal(await service.acknowledge('1.4.0'), true);
  assert.equal(state(), '1.4.0');
});
