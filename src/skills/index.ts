export type { WorkspaceAssistants } from './assistants/service.ts';
export { materialSyncItemsOf } from './materials/records.ts';
export type { MaterialSync } from './materials/sync.ts';
export { registerSkills, type Skills } from './skills.ts';
