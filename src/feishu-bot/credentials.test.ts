import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { mkdir, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { createKeyring } from '../../peers/common/keyring.ts';
import { folderWith } from '../../tests/support/folder.ts';
import { createFeishuCredentialStore } from './credentials.ts';

test('encrypts App Secrets, and loses none while the file cannot be read', async (t) => {
  const folder = folderWith(t);
  const path = join(folder, 'data', 'credentials.json');
  const keyring = createKeyring();
  const store = createFeishuCredentialStore(path, keyring);

  keyring.locked = true;
  assert.equal(store.write('cli_first1', 'open sesame'), false);
  assert.equal(existsSync(path), false);
  keyring.locked = false;

  store.delete('cli_first1');
  assert.equal(existsSync(path), false);
  store.write('cli_first1', 'an old one');
  store.write('cli_first1', 'open sesame');
  store.write('cli_other1', 'another');
  assert.equal(readFileSync(path, 'utf8').includes('sesame'), false);
  assert.equal(store.read('cli_first1'), 'open sesame');

  // A folder in place of the file makes it unreadable for every user.
  renameSync(path, `${path}.away`);
  await mkdir(path);
  assert.throws(() => store.write('cli_third1', 'third'));
  assert.throws(() => store.read('cli_first1'));
  await rmdir(path);
  renameSync(`${path}.away`, path);
  store.write('cli_third1', 'third');
  const all = ['cli_first1', 'cli_other1', 'cli_third1'].map(store.read);
  assert.deepEqual(all, ['open sesame', 'another', 'third']);

  store.delete('cli_other1');
  keyring.key = 'k2';
  assert.deepEqual(['cli_other1', 'cli_first1'].map(store.read), [undefined, undefined]);

  writeFileSync(path, '["damaged"]');
  assert.equal(store.read('cli_first1'), undefined);
  store.write('cli_first1', 'a new one');
  assert.equal(store.read('cli_first1'), 'a new one');
  assert.match(readdirSync(join(folder, 'data')).join(), /credentials\.json\.damaged/);
});
