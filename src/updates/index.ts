export { openUpdateDialog, updateStatusChanged } from './channels.ts';
export { createFullInstaller } from './full-installer.ts';
export { createUpdateLog } from './log.ts';
export { createUpdateManager } from './manager.ts';
export { registerUpdateRequests } from './page-requests.ts';
export { scheduleUpdateChecks } from './schedule.ts';
