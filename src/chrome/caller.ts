import { isCount, isRecord, isText, nonEmptyText } from '../common/records.ts';
import { isSessionId } from '../page-automation/index.ts';

/** The key in a tool call's `_meta` under which the harness describes the caller. */
export const CHROME_CALLER_META_KEY = 'zenu.orvane.desk/browser';

/** The session for which the harness calls a tool. */
export interface ChromeCaller {
  /** ID of the session. Each session has its own tab group. */
  readonly sessionId: string;
  readonly title?: string;
  /** True for a scheduled task, which the user does not watch. */
  readonly automation: boolean;
  /** Number of the conversation turn. When the user presses "Stop", only this turn ends. */
  readonly turn?: number;
  /** The only folder from which files can be uploaded. */
  readonly workspace?: string;
  /** Present if the user has allowed the agent to act without asking. */
  readonly fullAccess?: true;
}

const MAX_TITLE = 200;
const MAX_WORKSPACE = 4096;

/** Returns undefined without a valid session id. Other invalid members are left out. */
export function parseChromeCaller(meta: unknown): ChromeCaller | undefined {
  const caller = isRecord(meta) ? meta[CHROME_CALLER_META_KEY] : undefined;
  if (!isRecord(caller)) return undefined;
  const { sessionId } = caller;
  if (!isSessionId(sessionId)) return undefined;
  const title = isText(caller.title) ? caller.title.replace(/\s+/g, ' ').trim() : '';
  const workspace = nonEmptyText(caller.workspace);
  return {
    sessionId,
    ...(title && { title: title.slice(0, MAX_TITLE) }),
    automation: caller.automation === true,
    ...(isCount(caller.turn) && { turn: caller.turn }),
    ...(workspace && workspace.length <= MAX_WORKSPACE && { workspace }),
    ...(caller.fullAccess === true && { fullAccess: true }),
  };
}
