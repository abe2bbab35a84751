import { createRequestMethods, type PageChannel } from '../common/page-channel.ts';
import { cloudSpaceNavigate, cloudSpaceRequests, cloudSpaceUpdated } from './channels.ts';
import type { CloudSpaceUpdate } from './records.ts';

/** The page global `ravkCloudSpace`. */
export function createCloudSpaceBridge(channel: PageChannel) {
  return Object.freeze({
    ...createRequestMethods(channel, cloudSpaceRequests),
    onUpdate: (listener: (update: CloudSpaceUpdate) => void) =>
      channel.subscribe(cloudSpaceUpdated, (update) => listener(update)),
    /** The listener then calls `takePendingNavigation`. */
    onNavigate: (listener: () => void) => channel.subscribe(cloudSpaceNavigate, () => listener()),
  });
}
