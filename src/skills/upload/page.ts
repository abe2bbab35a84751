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
    // A page may call this without a request, which must reject instead of throwing.
    run: async (request: UploadRunArguments) =>
      ask.run({
        ...request,
        skillCategories: request?.skillCategories ?? {},
        force: request?.force === true,
        recreate: request?.recreate === true,
      }),
    onProgress: (listener: (progress: UploadProgress) => void) =>
      channel.subscribe(assistantUploadProgress, (progress) => listener(progress)),
  });
}
