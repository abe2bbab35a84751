import { isText } from '../common/records.ts';

const MAX_SESSION_ID_LENGTH = 256;
const MAX_WORKSPACE_KEY_LENGTH = 4096;

/** Checks the harness's ID of a conversation. */
export function isSessionId(value: unknown): value is string {
  return isText(value) && value !== '' && value.length <= MAX_SESSION_ID_LENGTH;
}

/** Checks the harness's key of a workspace. All web pages of a workspace share their logins. */
export function isWorkspaceKey(value: unknown): value is string {
  return isText(value) && value !== '' && value.length <= MAX_WORKSPACE_KEY_LENGTH;
}
