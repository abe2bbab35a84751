import { isOneOf } from '../../common/records.ts';

/** Actions that change something on a page. All other actions only read. */
export const AGENT_WRITE_ACTIONS = [
  'click',
  'type',
  'press_key',
  'select_option',
  'file_upload',
] as const;
export type WriteAction = (typeof AGENT_WRITE_ACTIONS)[number];

export function isWriteAction(name: unknown): name is WriteAction {
  return isOneOf(AGENT_WRITE_ACTIONS, name);
}
