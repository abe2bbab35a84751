export { type Library, registerLibrary } from './library.ts';
export { ownerFolder, ownerKey } from './spaces/owner.ts';
export { isSkippedInDrop, MAX_DROP_DEPTH } from './uploads/drop.ts';
