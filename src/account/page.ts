import { type PageChannel, requestsOf } from '../common/page-channel.ts';
import { loginRequests, sessionChanged, sessionRequests } from './channels.ts';

/** The page global `ravkLogin`. */
export function createLoginBridge(channel: PageChannel) {
  return Object.freeze(requestsOf(channel, loginRequests));
}

/** The page global `ravkSession`. */
export function createSessionBridge(channel: PageChannel) {
  return Object.freeze({
    ...requestsOf(channel, sessionRequests),
    onChanged: (listener: () => void) => channel.subscribe(sessionChanged, () => listener()),
  });
}
