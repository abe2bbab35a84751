import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import { localSkillRequests } from './page-api.ts';

/** Creates the page global `ravkLocalSkills`. */
export function createLocalSkillsBridge(channel: PageChannel) {
  return Object.freeze(createRequestMethods(channel, localSkillRequests));
}
