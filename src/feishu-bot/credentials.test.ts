import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { createKeyring } from '../../peers/common/keyring.ts';
import { folderWith } from '../../tests/support/folder.ts';
import { createFeishuCredentialStore } from './credentials.ts';

/** Opens the store as Ann uses it, unless another user is given. */
function openStore(folder: string, user = 'ann') {
  const keyring = createKeyring();
  const store = createFeishuCredentialStore(folder, keyring);
  return {
    keyring,
    read: (appId: string) => store.read(appId, user),
    write: (appId: string, secret: string) => store.write(appId, secret, user),
    delete: (appId: string) => store.delete(appId, user),
  };
}

test('encrypts App Secrets, and loses none while the file cannot be read', async (t) => {
  const folder = folderWith(t);
  const path = join(folder, 'data', 'feishu-bot-credentials.json');
  const { keyring, ...store } = openStore(join(folder, 'data'));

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
  assert.match(readdirSync(join(folder, 'data')).join(), /feishu-bot-credentials\.json\.damaged/);
});

test('gives a secret only to the user who has saved it', (t) => {
  const folder = folderWith(t);
  const [ann, bo] = [openStore(folder), openStore(folder, 'bo')];
  ann.write('cli_first1', 'open sesame');
  bo.delete('cli_first1');
  assert.deepEqual([bo.read('cli_first1'), ann.read('cli_first1')], [undefined, 'open sesame']);

  // Both may manage the same bot. The last secret counts.
  bo.write('cli_first1', 'a new one');
  assert.deepEqual([ann.read('cli_first1'), bo.read('cli_first1')], [undefined, 'a new one']);
  bo.delete('cli_first1');
  assert.equal(bo.read('cli_first1'), undefined);

  ann.write('cli_first1', 'of an earlier version');
  rmSync(join(folder, 'feishu-bot-credential-owners.json'));
  assert.deepEqual(
    [ann.read('cli_first1'), bo.read('cli_first1')],
    ['of an earlier version', undefined],
  );
});
