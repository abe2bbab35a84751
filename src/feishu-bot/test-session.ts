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
    change: (person: string | null, workspaceName?: string) =>
      change(stateOf(person, workspaceName)),
  };
}

function stateOf(person: string | null, workspaceName?: string): NextSessionState {
  if (person === null) return { status: 'signed-out', reason: 'signed-out' };
  const [id = '', workspaceSlug] = person.split('@');
  return {
    ...SIGNED_IN,
    user: id ? { id } : undefined,
    workspaceSlug: workspaceSlug || undefined,
    workspaceName,
  };
}

/** As the bot reports it. */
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
