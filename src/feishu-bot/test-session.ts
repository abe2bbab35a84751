import type { SessionManager, SessionState } from '../account/session.ts';
import { createSignal } from '../common/signal.ts';

/** For tests: who is signed in, as "ann@juniper", or "ann@" without a workspace; null for nobody. */
export function createTestSession(first: string | null = 'ann@juniper') {
  const changed = createSignal<[SessionState]>((error) => {
    throw error;
  });
  let state = stateOf(first);
  const session = {
    getState: () => state,
    subscribe: changed.subscribe,
    isUnreadable: () => false,
    getAccessToken: async () => (state.status === 'signed-in' ? 'token' : null),
    refreshAccessToken: async () => 'renewed',
  } satisfies Partial<SessionManager>;
  return {
    session,
    change(person: string | null, workspaceName?: string) {
      state = stateOf(person, workspaceName);
      changed.emit(state);
    },
  };
}

function stateOf(person: string | null, workspaceName?: string): SessionState {
  if (person === null) return { status: 'signed-out', reason: 'signed-out' };
  const [id = '', workspaceSlug] = person.split('@');
  return {
    status: 'signed-in',
    user: { id },
    workspaceSlug: workspaceSlug || undefined,
    workspaceName,
    organizationName: undefined,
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
