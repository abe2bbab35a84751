import type { NextSessionState } from '../account/session-state.ts';
import { createScriptedSession, SIGNED_IN } from '../account/test-session.ts';

/**
 * Creates a session for tests. "ann@juniper" is signed in, "ann@" has no workspace yet, and the
 * server has not named the user of "@juniper" yet. Null means that nobody is signed in.
 */
export function createTestSession(first: string | null = 'ann@juniper') {
  const { session, change } = createScriptedSession(stateOf(first));
  return {
    session: { ...session, refreshAccessToken: async () => 'renewed' },
    change: (identity: string | null, workspaceName?: string) =>
      change(stateOf(identity, workspaceName)),
  };
}

function stateOf(identity: string | null, workspaceName?: string): NextSessionState {
  if (identity === null) return { status: 'signed-out', reason: 'signed-out' };
  const [id = '', workspaceSlug] = identity.split('@');
  return {
    ...SIGNED_IN,
    user: id ? { id } : undefined,
    workspaceSlug: workspaceSlug || undefined,
    workspaceName,
  };
}

/** Creates an event as the bot sends it. */
export function createAuditEvent(changes: object = {}) {
  return {
    event_id: crypto.randomUUID(),
    occurred_at: 1_798_000_000_000,
    platform: 'feishu',
    bot_app_id: 'cli_abc123',
    chat_type: 'p2p',
    speaker_is_owner: false,
    action: 'message',
    ...changes,
  };
}
