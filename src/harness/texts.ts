import type { Bilingual } from '../common/language.ts';

/** Why a launch was refused before anything was started: what happened, why, and where. */
export const backupTexts = {
  refused: {
    zh: '升级前需要先备份你的会话和设置，但备份没有完成，所以暂停了启动。你的数据没有被改动。',
    en: 'Your sessions and settings have to be backed up before this upgrade, and the backup did not finish, so startup was paused. Your data has not been changed.',
  },
  noSpaceFor: {
    zh: '磁盘空间不足：需要约 {required}，当前可用 {available}。请清理空间后点击重试。',
    en: 'Not enough disk space: about {required} is needed, {available} is free. Free some space, then retry.',
  },
  'no-space': {
    zh: '磁盘空间不足。请清理空间后点击重试。',
    en: 'The disk is full. Free some space, then retry.',
  },
  permission: {
    zh: '没有写入权限。请确认应用数据目录可写后点击重试。',
    en: 'The app is not allowed to write the backup. Check that its data folder is writable, then retry.',
  },
  'unverified-backup': {
    zh: '已存在一个无法确认完整的备份目录（{backupPath}）。为免覆盖，请将它移走或改名后重试。',
    en: 'A backup folder already exists that cannot be verified as complete ({backupPath}). It was not overwritten; move or rename it, then retry.',
  },
  unreadable: {
    zh: '无法读取 {unreadable}，所以备份没有完成。请确认你有权读取它，或将它移走，然后点击重试。',
    en: '{unreadable} cannot be read, so the backup could not be finished. Make sure that you may read it, or move it away, then retry.',
  },
  /** Before anything was copied. */
  blocked: {
    zh: '无法读取应用数据目录中的内容，需要先处理才能启动：{detail}。处理后请点击重试。',
    en: 'Something in the data folder cannot be read, and stops every start until that is mended: {detail}. Then retry.',
  },
  io: {
    zh: '复制过程中出错。请重试；如果仍然失败，请把日志发给支持人员。',
    en: 'The copy failed. Retry; if it fails again, send the log to support.',
  },
  detail: {
    zh: '（阶段：{stage}；{detail}）',
    en: '(stage: {stage}; {detail})',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;

export const notEnoughSpaceForImport: Bilingual = {
  zh: '磁盘空间不足：导入和随后的备份共需要约 {required}，当前可用 {available}。请清理空间后再次导入，或从空白开始。',
  en: 'Not enough disk space: the import and the backup that follows need about {required}, {available} is free. Free some space and import again, or start empty.',
};
