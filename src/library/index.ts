export { ownerFolder, ownerKey } from './spaces/owner.ts';
