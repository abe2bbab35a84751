export { type FileSpaceOptions, registerMyFiles, registerTeamSpace } from './file-space.ts';
export { createHarnessLibraryIndex } from './local/harness-index.ts';
export { registerLibraryIpcHandlers } from './local/page-requests.ts';
export { ownerFolder, ownerKey } from './spaces/owner.ts';
export { netStoragePut } from './uploads/storage-put.ts';
