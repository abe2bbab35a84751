import { type PageChannel, requestsOf } from '../../common/page-channel.ts';
import { localSkillRequests } from './channels.ts';

/** The page global `ravkLocalSkills`. */
export function createLocalSkillsBridge(channel: PageChannel) {
  return Object.freeze(requestsOf(channel, localSkillRequests));
}
