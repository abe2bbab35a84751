import type { PageChannel } from '../../common/page-channel.ts';
import { type WorkspaceAssistantsChange, workspaceAssistantsChanged } from './page-api.ts';

/** Creates the page global `ravkWorkspaceAssistants`. The harness reads the list from its file. */
export function createWorkspaceAssistantsBridge(channel: PageChannel) {
  return Object.freeze({
    onChanged: (listener: (change: WorkspaceAssistantsChange) => void) =>
      channel.subscribe(workspaceAssistantsChanged, (change) => listener(change)),
  });
}
