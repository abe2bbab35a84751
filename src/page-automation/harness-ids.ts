import { isText } from '../common/records.ts';

const MAX_SESSION_ID_LENGTH = 256;
const MAX_WORKSPACE_KEY_LENGTH = 4096;

/** What the harness calls a conversation with the agent. */
export function isSessionId(value: unknown): value is string {
  return isText(value) && value !== '' && value.length <= MAX_SESSION_ID_LENGTH;
}

/** What the harness calls a workspace. Its web pages share their logins. */
export function isWorkspaceKey(value: unknown): value is string {
  return isText(value) && value !== '' && value.length <= MAX_WORKSPACE_KEY_LENGTH;
}
