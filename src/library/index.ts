export { registerMyFiles, registerTeamSpace } from './file-space.ts';
export { ownerFolder, ownerKey } from './spaces/owner.ts';
