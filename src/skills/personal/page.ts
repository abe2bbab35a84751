import { createRequestMethods, type PageChannel } from '../../common/page-channel.ts';
import { localSkillRequests } from './channels.ts';

/** Creates the page global `ravkLocalSkills`. */
export function createLocalSkillsBridge(channel: PageChannel) {
  return Object.freeze(createRequestMethods(channel, localSkillRequests));
}
