import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import { assistantMaterialRequests } from './page-api.ts';

/** Creates the page global `ravkAssistantMaterials`. */
export function createAssistantMaterialsBridge(channel: PageChannel) {
  return Object.freeze(createRequestMethods(channel, assistantMaterialRequests));
}
