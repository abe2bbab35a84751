import { isCount, isRecord, isText, nonEmptyText } from '../common/records.ts';
import { isSessionId } from '../page-automation/index.ts';

/** Under which the harness says for whom it calls a tool. */
export const CHROME_CALLER_META_KEY = 'zenu.orvane.desk/browser';

/** For whom a tool is called. */
export interface ChromeCaller {
  /** One conversation with the agent: its tabs are a group of their own. */
  readonly sessionId: string;
  readonly title?: string;
  /** A scheduled task, which nobody watches. */
  readonly automation: boolean;
  /** A person's "stop" holds for one turn. */
  readonly turn?: number;
  /** The only folder whose files may be uploaded. */
  readonly workspace?: string;
  /** The person has said that nobody need ask them. */
  readonly fullAccess?: true;
}

const MAX_TITLE = 200;
const MAX_WORKSPACE = 4096;

/** Nothing without a conversation. What else breaks its rule is left out. */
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
