import type { Bilingual } from '../common/language.ts';

/** Texts for a launch that was refused because the backup before it failed. */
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
    zh: '无法读取 {unreadable}，备份没有完成。请检查它的权限，或将它移到别处，然后点击重试。',
    en: 'The backup did not finish because {unreadable} can’t be read. Check its permissions or move it to another folder, then retry.',
  },
  /** Texts for problems that were found before the copy began. */
  blocked: {
    zh: '应用数据目录有问题，解决后才能启动：{detail}。解决后请点击重试。',
    en: 'A problem in the data folder keeps the app from starting: {detail}. Fix it, then retry.',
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
  zh: '磁盘空间不足：导入和备份共需要约 {required}，当前可用 {available}。请清理空间后重新导入，或从空白开始。',
  en: 'Not enough disk space: the import and its backup need about {required}, but only {available} is free. Free up some space and import again, or start empty.',
};
