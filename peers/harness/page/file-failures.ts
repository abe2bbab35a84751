import type { Bilingual } from '../../../src/common/language.ts';

const TOO_LARGE: Bilingual = { zh: '文件太大。', en: 'The file is too large.' };
const GONE: Bilingual = { zh: '这个文件已不存在。', en: 'This file no longer exists.' };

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
  [
    'profile-incomplete',
    { zh: '请先在网页端完善个人资料。', en: 'Complete your profile on the web first.' },
  ],
  [
    'not-a-file',
    {
      zh: '这是指向别处的链接，或不是普通文件，所以没有上传。',
      en: 'This is a link to another place, or not an ordinary file, so it was not uploaded.',
    },
  ],
  [
    'name-conflict',
    {
      zh: '已有同名的文件或文件夹。请重命名后再上传。如果那是上传中断时留下的空文件夹，请先删除它，再重试。',
      en: 'A file or folder with this name already exists. Rename yours, then upload it again. If it is an empty folder from an interrupted upload, delete it and try again.',
    },
  ],
  ['read-failed', { zh: '无法读取这个文件。', en: 'This file cannot be read.' }],
  [
    'too-many-files',
    {
      zh: '一次上传的内容太多，有些没有上传。请分批上传。',
      en: 'That was too much at once, and some files were not uploaded. Upload them in smaller groups.',
    },
  ],
  [
    'changed',
    { zh: '上传时文件有改动，请重试。', en: 'The file changed during the upload. Try again.' },
  ],
  [
    'replace-conflict',
    {
      zh: '这个文件刚刚有了新版本，所以没有替换。请先查看新版本，再决定是否重试。',
      en: 'This file has just been changed, so it was not replaced. Look at the new version, then decide whether to try again.',
    },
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
