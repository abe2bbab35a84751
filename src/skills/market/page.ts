import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import { skillMarketRequests } from './channels.ts';

/** Creates the page global `ravkSkillMarket`. */
export function createSkillMarketBridge(channel: PageChannel) {
  return Object.freeze(createRequestMethods(channel, skillMarketRequests));
}
