import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createBrowserChoiceStore } from './browser-choice-store.ts';
import { ANN, createTestSettings } from './test-settings.ts';

const CHROME = { browser: 'chrome' } as const;
const BUILTIN = { browser: 'builtin' } as const;

test('stores separate settings for each user and organization', async (t) => {
  const { options, signIn, directory } = createTestSettings(t);
  const store = createBrowserChoiceStore(options);
  let changes = 0;
  store.onChange(() => {
    changes++;
    throw new Error('A broken listener.');
  });
  store.onChange(() => void changes++);
  store.ownerChanged();
  assert.equal(changes, 2);

  assert.deepEqual(await store.put(CHROME), { ok: true, choice: CHROME });
  assert.deepEqual(await store.put(CHROME), { ok: true, choice: CHROME });
  assert.equal(changes, 4);
  const [file = ''] = readdirSync(directory);
  assert.match(file, /^browser-choice-[0-9a-f]{32}\.json$/);
  assert.equal(
    readFileSync(join(directory, file), 'utf8'),
    '{"version":1,"owner":{"userId":"ann","organizationId":"o1"},"choice":{"browser":"chrome"}}',
  );

  for (const [owner, choice] of [
    [{ ...ANN, organizationId: null }, BUILTIN],
    [undefined, BUILTIN],
    [ANN, CHROME],
  ] as const) {
    signIn(owner);
    store.ownerChanged();
    store.ownerChanged();
    assert.deepEqual(await store.get(), choice);
  }
  assert.equal(changes, 10);

  signIn(undefined);
  assert.deepEqual(await store.put(BUILTIN), { ok: false, code: 'signed-out' });
  // A sign-out can delete all files.
  store.ownerChanged();
  rmSync(directory, { recursive: true });
  signIn(ANN);
  assert.deepEqual(await store.get(), BUILTIN);
});

test('renames an invalid file instead of deleting it', async (t) => {
  const { options, directory, lines } = createTestSettings(t);
  await createBrowserChoiceStore(options).put(CHROME);
  const [name = ''] = readdirSync(directory);
  const file = join(directory, name);
  const good = readFileSync(file, 'utf8');
  for (const text of [
    '{"version":1',
    good.replace('"version":1', '"version":2'),
    good.replace('ann', 'ben'),
    good.replace('chrome', 'other'),
  ]) {
    writeFileSync(file, text);
    assert.deepEqual(await createBrowserChoiceStore(options).get(), BUILTIN);
    assert.deepEqual(readdirSync(directory), [`${name}.corrupt-1000`]);
    assert.equal(readFileSync(`${file}.corrupt-1000`, 'utf8'), text);
    assert.match(lines.splice(0).join(), /^browser choice file was unreadable; moved aside/);
  }
});

test('does not overwrite settings that cannot be read, and reads them again later', async (t) => {
  const { options, directory, lines } = createTestSettings(t);
  await createBrowserChoiceStore(options).put(CHROME);
  const [name = ''] = readdirSync(directory);
  const file = join(directory, name);
  const elsewhere = join(directory, 'elsewhere');
  renameSync(file, elsewhere);
  mkdirSync(file);

  const store = createBrowserChoiceStore(options);
  assert.deepEqual(await store.get(), BUILTIN);
  assert.deepEqual(await store.put(BUILTIN), { ok: false, code: 'unavailable' });
  assert.match(lines.join('\n'), /could not be read; using the built-in browser; EISDIR/);
  rmSync(file, { recursive: true });
  renameSync(elsewhere, file);
  assert.deepEqual(await store.get(), CHROME);
});
