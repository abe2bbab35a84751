import type { Language } from '../common/language.ts';
import type { SessionSnapshot } from './page-api.ts';
import type { SessionState } from './session.ts';

export function sessionSnapshot(
  state: SessionState,
  locale: Language,
  appVersion: string,
): SessionSnapshot {
  if (state.status !== 'signed-in') {
    return {
      status: 'signed-out',
      account: null,
      workspaceName: null,
      organizationName: null,
      appVersion,
      locale,
    };
  }
  const { user, workspaceName, organizationName } = state;
  return {
    status: 'signed-in',
    account: { email: user?.email ?? null, displayName: user?.displayName ?? null },
    workspaceName: workspaceName ?? null,
    organizationName: organizationName ?? null,
    appVersion,
    locale,
  };
}
