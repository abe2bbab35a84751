import type { Bilingual } from '../../../src/common/language.ts';

const TOO_LARGE: Bilingual = { zh: '文件太大。', en: 'The file is too large.' };
const GONE: Bilingual = { zh: '这个文件已被删除。', en: 'This file no longer exists.' };

/** The failures for which the user can do something, or knows what to wait for. */
const FAILURES: ReadonlyMap<string, Bilingual> = new Map([
  ['offline', { zh: '现在连不上服务器。', en: 'The server cannot be reached right now.' }],
  ['forbidden', { zh: '你没有这个权限。', en: 'You do not have permission for that.' }],
  ['signed-out', { zh: '请重新登录。', en: 'Please sign in again.' }],
  [
    'unconfigured',
    { zh: '你的工作区还没有开通这项功能。', en: 'Your workspace does not offer this yet.' },
  ],
  ['not-found', GONE],
  [
    'download-incomplete',
    { zh: '文件没有下载完整，请重试。', en: 'The download was cut off. Try again.' },
  ],
  [
    'write-failed',
    {
      zh: '无法保存。请检查磁盘空间和文件夹权限。',
      en: 'Could not save. Check the free disk space and the folder’s permissions.',
    },
  ],
  ['quota-exceeded', { zh: '云端空间不足。', en: 'There is not enough cloud storage.' }],
  ['file-too-large', TOO_LARGE],
  ['too-large', TOO_LARGE],
  ['expired', GONE],
  ['file-unavailable', GONE],
  ['profile-incomplete', { zh: '请先补全个人资料。', en: 'Please complete your profile first.' }],
  ['not-a-file', { zh: '这不是文件。', en: 'This is not a file.' }],
  ['name-conflict', { zh: '这个名称已被使用。', en: 'This name is already in use.' }],
  ['read-failed', { zh: '无法读取这个文件。', en: 'This file cannot be read.' }],
  [
    'too-many-files',
    { zh: '文件太多，有些没有上传。', en: 'Too many files. Some were not uploaded.' },
  ],
  [
    'changed',
    { zh: '上传时文件有改动，请重试。', en: 'The file changed during the upload. Try again.' },
  ],
  [
    'replace-conflict',
    { zh: '同事刚刚改过这个文件。', en: 'A colleague has just changed this file.' },
  ],
]);

const FAILED: Bilingual = {
  zh: '操作没有成功，请稍后重试。',
  en: 'That did not work. Try again later.',
};

const UNREADABLE: Bilingual = {
  zh: '暂时无法读取，请稍后重试。',
  en: 'This cannot be read right now. Try again later.',
};

/** Returns the text for a failure that the app reports about the user's files. */
export function fileFailureText(kind: string): Bilingual {
  return FAILURES.get(kind) ?? FAILED;
}

/** Returns the text for a list that could not be read. */
export function listFailureText(kind: string): Bilingual {
  return FAILURES.get(kind) ?? UNREADABLE;
}
