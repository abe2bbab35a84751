export { createFullInstaller } from './full-installer.ts';
export { createUpdateLog } from './log.ts';
export { createUpdateManager } from './manager.ts';
export { openUpdateDialog, updateStatusChanged } from './page-api.ts';
export { registerUpdateRequests } from './page-requests.ts';
export { scheduleUpdateChecks } from './schedule.ts';
