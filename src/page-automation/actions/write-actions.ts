import { isOneOf } from '../../common/records.ts';

/** What changes something on a page. Every other action only reads. */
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
