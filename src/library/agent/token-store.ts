import { randomUUID } from 'node:crypto';
import { isText } from '../../common/records.ts';

/** For whom something is remembered: the agent of one person, at work in one folder. */
export interface AgentContext {
  /** Stands for who is signed in. */
  readonly scope: string;
  /** The folder's real path. */
  readonly workspace: string;
}

const MAX_ENTRIES = 256;

/** Remembers what the agent may come back to, each under a token that only it was told. */
export function createTokenStore<Entry extends AgentContext>() {
  const entries = new Map<string, Entry>();
  return {
    /** What belonged to somebody else is forgotten, and the oldest when there are many. */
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
