import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { claimFile } from '../attachments/claim-file.ts';
import { createCloudSpaceLocalHandoff } from '../attachments/local-handoff.ts';
import { createSessionFiles } from './session-files.ts';

test('offers only files of a reply that are in the agent’s folder', async (t) => {
  const folder = folderWith(t, {
    'work/docs/a.md': 'a',
    'work/b.ts': 'bb',
    'work/docs/my plan.md': 'plan',
    'work/100%25.md': 'not 100%.md',
    'work/100%.md': '',
    'secret.txt': 'no',
  });
  const work = join(folder, 'work');
  symlinkSync(join(folder, 'secret.txt'), join(work, 'link.txt'));
  const files = createSessionFiles(async (id) => (id === 's1' ? work : undefined));
  const reply = `\`docs/a.md\` @../secret.txt \`link.txt\` \`${work}/b.ts:3\` \`docs/\` [a](./docs/a.md)`;
  assert.deepEqual(await files.referencedFiles('s1', reply), [
    { path: 'docs/a.md', fileName: 'a.md', size: 1, mimeType: 'text/markdown' },
    { path: 'b.ts', fileName: 'b.ts', size: 2, mimeType: 'application/octet-stream' },
  ]);
  const names = async (links: string) =>
    (await files.referencedFiles('s1', links)).map(({ path }) => path);
  assert.deepEqual(
    await names('[a](docs/my%20plan.md) [b](100%25.md) [c](100%.md) [d](%2e%2e%2fsecret.txt)'),
    ['docs/my plan.md', '100%25.md', '100%.md'],
  );
  assert.deepEqual(await files.referencedFiles('other', reply), []);

  const found = await files.resolve('s1', 'docs/a.md');
  assert.equal(found?.path, join(work, 'docs', 'a.md'));
  for (const path of [`${work}/b.ts`, 'C:\\b.ts', '../secret.txt', 'link.txt', 'docs', 'none.md']) {
    assert.equal(await files.resolve('s1', path), undefined, path);
  }
});

test('saves files from a channel in their folder of the workspace, and nowhere else', async (t) => {
  const folder = folderWith(t, { 'work/a.md': '', 'linked/a.md': '', 'elsewhere/a.md': '' });
  symlinkSync(join(folder, 'elsewhere'), join(folder, 'linked', '来自频道'));
  // An old file of a run that was killed, and one of a running download.
  const [stale = '', current = ''] = [1, 2].map(() => `.${randomUUID()}.part`);
  const received = join(folder, 'work', '来自频道');
  mkdirSync(received);
  for (const name of [stale, current]) writeFileSync(join(received, name), 'half');
  utimesSync(join(received, stale), 0, 0);
  const handoff = createCloudSpaceLocalHandoff(
    async (id) => (id === 'disk' ? '/' : id === 'none' ? null : join(folder, id)),
    {
      async downloadAttachment(id, { targetDir = '', fileName = '' } = {}) {
        if (id === 'gone') return { kind: 'not-found' };
        const { file, ...claimed } = await claimFile(targetDir, fileName);
        await file.close();
        return { kind: 'ok', value: { ...claimed, size: 0, originMarkFailed: false } };
      },
    },
  );
  const attachments = [
    { id: 'a1', fileName: 'report.pdf' },
    { id: 'a2', fileName: 'report.pdf' },
    { id: 'gone', fileName: 'old.pdf' },
  ];
  const result = await handoff.downloadToWorkspace({ workspaceId: 'work', attachments });
  assert.ok(result.kind === 'ok');
  assert.deepEqual(
    result.files.map((file) => (file.status === 'ok' ? file.relativePath : file.status)),
    ['来自频道/report.pdf', '来自频道/report (1).pdf', 'expired'],
  );
  assert.deepEqual(readdirSync(received), [current, 'report (1).pdf', 'report.pdf']);
  for (const workspaceId of ['linked', 'disk', 'none']) {
    assert.deepEqual(await handoff.downloadToWorkspace({ workspaceId, attachments }), {
      kind: 'workspace-unavailable',
    });
  }
});
