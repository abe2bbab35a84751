export type { MaterialCopies } from './contracts.ts';
export type { FileSpaceOptions } from './file-space.ts';
export { createHarnessLibraryIndex } from './local/harness-index.ts';
export { registerLibraryIpcHandlers } from './local/page-requests.ts';
export { type MyFiles, registerMyFiles, registerTeamSpace, type TeamSpace } from './register.ts';
export { ownerFolder, ownerKey } from './spaces/owner.ts';
export { downloadTitle } from './texts.ts';
export { isSkippedInDrop, MAX_DROP_DEPTH } from './uploads/drop.ts';
export { netStoragePut } from './uploads/storage-put.ts';
