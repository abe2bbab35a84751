import { createRequestMethods, type PageChannel } from '../common/page-channel.ts';
import {
  creditUsageChanged,
  creditUsageRequests,
  gatewayStatusRequests,
  loginRequests,
  sessionChanged,
  sessionRequests,
} from './page-api.ts';

/** Creates the page global `ravkLogin`. */
export function createLoginBridge(channel: PageChannel) {
  return Object.freeze(createRequestMethods(channel, loginRequests));
}

/** Creates the page global `ravkSession`. */
export function createSessionBridge(channel: PageChannel) {
  return Object.freeze({
    ...createRequestMethods(channel, sessionRequests),
    onChanged: (listener: () => void) => channel.subscribe(sessionChanged, () => listener()),
  });
}

/** Creates the page global `ravkGatewayStatus`. */
export function createGatewayStatusBridge(channel: PageChannel) {
  return Object.freeze(createRequestMethods(channel, gatewayStatusRequests));
}

/** Creates the page global `ravkCreditUsage`. */
export function createCreditUsageBridge(channel: PageChannel) {
  return Object.freeze({
    ...createRequestMethods(channel, creditUsageRequests),
    onChanged: (listener: () => void) => channel.subscribe(creditUsageChanged, () => listener()),
  });
}
