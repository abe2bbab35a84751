import { createRequestMethods, type PageChannel } from '../common/page-channel.ts';
import { cloudSpaceNavigate, cloudSpaceRequests, cloudSpaceUpdated } from './page-api.ts';
import type { CloudSpaceUpdate } from './records.ts';

/** Creates the page global `ravkCloudSpace`. */
export function createCloudSpaceBridge(channel: PageChannel) {
  return Object.freeze({
    ...createRequestMethods(channel, cloudSpaceRequests),
    onUpdate: (listener: (update: CloudSpaceUpdate) => void) =>
      channel.subscribe(cloudSpaceUpdated, (update) => listener(update)),
    /** Calls the listener when it should call `takePendingNavigation` and show that message. */
    onNavigate: (listener: () => void) => channel.subscribe(cloudSpaceNavigate, () => listener()),
  });
}
