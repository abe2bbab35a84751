export { workspaceAssistantsChanged } from './assistants/channels.ts';
export { createWorkspaceAssistants, type WorkspaceAssistants } from './assistants/service.ts';
export { registerMaterialPickerIpc } from './materials/picker.ts';
export { materialPickerTitles } from './materials/texts.ts';
