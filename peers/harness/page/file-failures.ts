import type { Bilingual } from '../../../src/common/language.ts';

const TOO_LARGE: Bilingual = { zh: '文件太大。', en: 'The file is too large.' };
const GONE: Bilingual = { zh: '这个文件已经不在了。', en: 'This file is no longer there.' };

/** Those that a person can do something about, or that tell them what to wait for. */
const FAILURES: ReadonlyMap<string, Bilingual> = new Map([
  ['offline', { zh: '现在连不上服务器。', en: 'The server cannot be reached right now.' }],
  ['forbidden', { zh: '你没有这个权限。', en: 'You have no permission for that.' }],
  ['signed-out', { zh: '请重新登录。', en: 'Please sign in again.' }],
  [
    'unconfigured',
    { zh: '你的工作区还没有开通这项功能。', en: 'Your workspace does not offer this yet.' },
  ],
  ['not-found', GONE],
  [
    'download-incomplete',
    { zh: '文件没有完整送达，请再试一次。', en: 'It did not arrive whole. Please try again.' },
  ],
  ['write-failed', { zh: '没有保存下来。', en: 'It could not be saved.' }],
  ['quota-exceeded', { zh: '空间不够了。', en: 'There is not enough room.' }],
  ['file-too-large', TOO_LARGE],
  ['too-large', TOO_LARGE],
  ['expired', GONE],
  ['file-unavailable', GONE],
  ['profile-incomplete', { zh: '请先补全个人资料。', en: 'Please complete your profile first.' }],
  ['not-a-file', { zh: '这不是文件。', en: 'This is not a file.' }],
  ['name-conflict', { zh: '已经有同名的了。', en: 'Something with this name is there already.' }],
  ['read-failed', { zh: '这个文件读不出来。', en: 'This file cannot be read.' }],
  ['too-many-files', { zh: '文件太多，有些没有上传。', en: 'Too many files; some were left out.' }],
  ['changed', { zh: '上传时文件有了改动。', en: 'The file changed while it was uploaded.' }],
  [
    'replace-conflict',
    { zh: '别人刚刚改过这个文件。', en: 'Somebody else has just changed this file.' },
  ],
]);

const FAILED: Bilingual = {
  zh: '没有成功，请稍后再试。',
  en: 'That did not work. Try again later.',
};

/** What the person is told when the app answers that about their files. */
export function fileFailureText(kind: string): Bilingual {
  return FAILURES.get(kind) ?? FAILED;
}
