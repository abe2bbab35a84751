import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MissingProgramError } from './desktop-tools.ts';
import { createFileDialogs } from './file-dialogs.ts';

test('names the missing program in the user’s language, and returns as if canceled', async () => {
  const details: string[] = [];
  let failure: Error = new MissingProgramError('zenity');
  let language = 'en-US';
  const { pick, pickSavePath } = createFileDialogs({
    tools: {
      pick: () => Promise.reject(failure),
      pickSavePath: () => Promise.reject(failure),
    },
    async showMessage({ detail }) {
      details.push(detail);
      return 0;
    },
    language: () => language,
  });
  const owner = Object.create(null);
  assert.deepEqual(await pick({ kind: 'files', title: 'Files' }, owner), []);
  language = 'zh-CN';
  assert.equal(await pickSavePath({ title: 'Save', suggestion: '/a.zip' }), undefined);
  assert.match(details[0] ?? '', /“zenity” is not installed/);
  assert.match(details[1] ?? '', /没有安装「zenity」/);

  failure = new Error('cannot open display');
  await assert.rejects(pick({ kind: 'files', title: 'Files' }, owner), /cannot open display/);
  assert.equal(details.length, 2);
});
