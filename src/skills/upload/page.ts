import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import {
  assistantUploadProgress,
  assistantUploadRequests,
  type UploadRunArguments,
} from './page-api.ts';
import type { UploadProgress } from './records.ts';

/** Creates the page global `ravkAssistantUpload`. */
export function createAssistantUploadBridge(channel: PageChannel) {
  const ask = createRequestMethods(channel, assistantUploadRequests);
  return Object.freeze({
    ...ask,
    async run(request: UploadRunArguments) {
      // A page may call this without a request, which the app then refuses.
      const { assistantId, digest, force, recreate, skillCategories = {} } = { ...request };
      return ask.run({
        assistantId,
        digest,
        force: force === true,
        recreate: recreate === true,
        skillCategories,
      });
    },
    onProgress: (listener: (progress: UploadProgress) => void) =>
      channel.subscribe(assistantUploadProgress, (progress) => listener(progress)),
  });
}
