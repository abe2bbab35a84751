export { type Library, registerLibrary } from './library.ts';
export { ownerFolder } from './spaces/owner.ts';
export { isSkippedInDrop, MAX_DROP_DEPTH } from './uploads/drop.ts';
