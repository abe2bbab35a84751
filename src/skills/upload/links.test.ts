import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith, readText } from '../../../tests/support/folder.ts';
import { createUploadLinks, UploadLinksUnreadableError } from './links.ts';

const FILE = 'assistant-upload-links.json';
const LINK = {
  workspaceAssistantId: 'a1',
  contentUpdatedAt: null,
  materials: new Map([['local:file:/__proto__', 'n1']]),
  uploadedAt: 5,
};

test('keeps the links of each workspace, even with several changes at the same time', async (t) => {
  const folder = folderWith(t);
  const links = createUploadLinks(folder, () => {});
  const skill = { marketId: 'm1', contentHash: 'abc' };
  await Promise.all([
    links.put('juniper', '__proto__', LINK),
    links.put('juniper', 'copy', { ...LINK, uploadedAt: 0 }),
    links.putPublishedSkill('juniper', 'constructor', skill),
    links.setPendingCreate('juniper', 'other', { name: 'Other' }),
  ]);
  const again = createUploadLinks(folder, () => {});
  assert.deepEqual(await again.get('juniper', '__proto__'), LINK);
  assert.deepEqual(await again.uploadedIds('juniper'), ['__proto__']);
  assert.equal((await again.linksOfOthers('juniper', 'copy')).length, 1);
  // Materials of an upload that has not succeeded are kept too.
  await again.putMaterial('juniper', 'new', 'my-files:file:f1', 'n2');
  await again.putMaterial('juniper', 'copy', 'my-files:file:f1', 'n3');
  assert.deepEqual([...(await links.materials('juniper', 'new')).values()], ['n2']);
  assert.deepEqual([...(await links.materials('juniper', 'copy')).values()], ['n1', 'n3']);
  assert.equal(await links.get('juniper', 'new'), undefined);
  await again.putSentFiles('juniper', new Map([['n2', { sha256: 'abc', replaces: 'old' }]]));
  assert.equal((await links.sentFiles('juniper')).get('n2')?.replaces, 'old');
  assert.deepEqual(await again.publishedSkills('juniper'), new Map([['constructor', skill]]));
  assert.equal(await again.get('harbour', '__proto__'), undefined);
  await again.setPendingCreate('juniper', 'other');
  await again.forgetPublishedSkill('juniper', 'm1');
  assert.equal(await links.pendingCreate('juniper', 'other'), undefined);
  assert.equal((await links.publishedSkills('juniper')).size, 0);
});

test('leaves a file with an unknown format, and moves a damaged one aside', async (t) => {
  const folder = folderWith(t);
  const log: string[] = [];
  const links = createUploadLinks(folder, (line) => log.push(line));
  for (const [text, detail] of [
    ['[]', 'not an object'],
    ['{}', 'version null'],
    ['{"version":2,"links":{}}', 'version 2'],
    ['{"version":1}', 'no links table'],
  ] as const) {
    writeFileSync(join(folder, FILE), text);
    await assert.rejects(links.put('juniper', 'a', LINK), (error) => {
      assert.ok(error instanceof UploadLinksUnreadableError);
      return error.message.includes(`(${detail})`);
    });
    assert.equal(readText(folder, FILE), text);
  }
  const valid = { workspaceAssistantId: 'a1', materials: { one: 'n1', two: 3 }, uploadedAt: 'x' };
  const entries = { a: valid, b: { workspaceAssistantId: '' }, c: null };
  const text = JSON.stringify({ version: 1, links: { juniper: entries, harbour: 1 } });
  writeFileSync(join(folder, FILE), text);
  const materials = new Map([['one', 'n1']]);
  const expected = { workspaceAssistantId: 'a1', contentUpdatedAt: null, materials, uploadedAt: 0 };
  assert.deepEqual(await links.get('juniper', 'a'), expected);
  assert.deepEqual(await links.linksOfOthers('juniper', 'a'), []);

  writeFileSync(join(folder, FILE), '{');
  assert.equal(await links.get('juniper', 'a'), undefined);
  const [aside = ''] = readdirSync(folder);
  assert.match(aside, /^assistant-upload-links\.json\.unreadable-\d+$/);
  assert.deepEqual(log, [`the upload links file was not JSON; moved it to ${aside}`]);
});
