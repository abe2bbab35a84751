import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import { skillMarketRequests } from './page-api.ts';

/** Creates the page global `ravkSkillMarket`. */
export function createSkillMarketBridge(channel: PageChannel) {
  return Object.freeze(createRequestMethods(channel, skillMarketRequests));
}
