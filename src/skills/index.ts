export { workspaceAssistantsChanged } from './assistants/channels.ts';
export { createWorkspaceAssistants, type WorkspaceAssistants } from './assistants/service.ts';
export { createSkillMarketClient, type SkillMarketClient } from './market/client.ts';
export { PlivexManagedSkillStore } from './market/managed-store.ts';
export {
  registerSkillMarketIpcHandlers,
  registerWorkspaceSkillIpcHandler,
} from './market/page-requests.ts';
export { createWorkspaceSkillInstaller } from './market/workspace-skills.ts';
export { registerMaterialPickerIpc } from './materials/picker.ts';
export { materialSyncItemsOf } from './materials/records.ts';
export {
  createMaterialSync,
  type MaterialSync,
  registerMaterialSyncIpc,
} from './materials/sync.ts';
export { materialPickerTitles } from './materials/texts.ts';
export { personalSkillsFolder } from './personal/folder.ts';
export { registerLocalSkillHandlers } from './personal/page-requests.ts';
export { LocalSkillStore } from './personal/store.ts';
export { skillZipPickerTitle } from './personal/texts.ts';
export { createUploadLinks } from './upload/links.ts';
export { listOwnSkills } from './upload/own-skills.ts';
export { registerAssistantUploadIpc } from './upload/page-requests.ts';
export { createSkillPublishClient } from './upload/publish.ts';
export { createAssistantUpload } from './upload/service.ts';
export { createSkillSources } from './upload/skill-sources.ts';
export { createHarnessRecordReader } from './upload/source-record.ts';
export { createWorkspaceAssistantsWriteClient } from './upload/write-client.ts';
export { registerCurrentWorkspaceIpcHandlers } from './workspace/page-requests.ts';
