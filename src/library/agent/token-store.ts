import { randomUUID } from 'node:crypto';
import { isText } from '../../common/records.ts';

/** The sign-in and the workspace for which an entry is valid. */
export interface AgentContext {
  /** Id of the sign-in. */
  readonly scope: string;
  /** Real path of the workspace. */
  readonly workspace: string;
}

const MAX_ENTRIES = 256;

/** Stores entries under random tokens, by which the agent can refer to them in later requests. */
export function createTokenStore<Entry extends AgentContext>() {
  const entries = new Map<string, Entry>();
  return {
    /** Returns the token. Deletes entries of other sign-ins, and the oldest if there are too many. */
    add(entry: Entry): string {
      for (const [token, { scope }] of entries) if (scope !== entry.scope) entries.delete(token);
      const [oldest] = entries.keys();
      if (oldest !== undefined && entries.size >= MAX_ENTRIES) entries.delete(oldest);
      const token = randomUUID();
      entries.set(token, entry);
      return token;
    },
    find(token: unknown, { scope, workspace }: AgentContext): Entry | undefined {
      const entry = isText(token) ? entries.get(token) : undefined;
      return entry?.scope === scope && entry.workspace === workspace ? entry : undefined;
    },
    remove: (token: unknown) => void (isText(token) && entries.delete(token)),
  };
}
