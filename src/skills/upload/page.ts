import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import {
  assistantUploadProgress,
  assistantUploadRequests,
  type UploadRunArguments,
} from './channels.ts';
import type { UploadProgress } from './records.ts';

/** The page global `ravkAssistantUpload`. */
export function createAssistantUploadBridge(channel: PageChannel) {
  const ask = createRequestMethods(channel, assistantUploadRequests);
  return Object.freeze({
    ...ask,
    run: ({ assistantId, digest, force, recreate, skillCategories = {} }: UploadRunArguments) =>
      ask.run({
        assistantId,
        digest,
        skillCategories,
        force: force === true,
        recreate: recreate === true,
      }),
    onProgress: (listener: (progress: UploadProgress) => void) =>
      channel.subscribe(assistantUploadProgress, (progress) => listener(progress)),
  });
}
