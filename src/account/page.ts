import type { PageChannel } from '../common/page-channel.ts';
import { loginRequests, sessionChanged, sessionRequests } from './channels.ts';

/** The page global `ravkLogin`. */
export function createLoginBridge(channel: PageChannel) {
  return Object.freeze({
    start: () => channel.request(loginRequests.start),
    cancel: () => channel.request(loginRequests.cancel),
    copyLink: () => channel.request(loginRequests.copyLink),
  });
}

/** The page global `ravkSession`. */
export function createSessionBridge(channel: PageChannel) {
  return Object.freeze({
    state: () => channel.request(sessionRequests.state),
    signOut: () => channel.request(sessionRequests.signOut),
    eraseLocalData: () => channel.request(sessionRequests.eraseLocalData),
    onChanged: (listener: () => void) => channel.subscribe(sessionChanged, () => listener()),
  });
}
