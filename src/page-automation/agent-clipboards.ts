import { errorClassOf } from '../common/errors.ts';
import { createSeparateClipboard, type SeparateClipboard } from '../common/separate-clipboard.ts';
import type { AgentBrowserLog } from './log.ts';

/**
 * The agent's clipboards, one for each conversation, which both browsers use. The agent never gets the
 * user's own clipboard, because that may hold passwords.
 */
export interface AgentClipboards {
  of(sessionId: string): SeparateClipboard;
  /** Call when the conversation has ended. */
  forget(sessionId: string): void;
  /** Call when the user has signed out. */
  forgetAll(): void;
}

export function createAgentClipboards(log: AgentBrowserLog): AgentClipboards {
  const clipboards = new Map<string, SeparateClipboard>();
  const onListenerError = (error: unknown) =>
    log('updating the clipboard of a page failed', errorClassOf(error));

  return Object.freeze({
    of(sessionId: string) {
      const clipboard = clipboards.get(sessionId) ?? createSeparateClipboard(onListenerError);
      clipboards.set(sessionId, clipboard);
      return clipboard;
    },
    forget: (sessionId: string) => void clipboards.delete(sessionId),
    forgetAll: () => clipboards.clear(),
  });
}
