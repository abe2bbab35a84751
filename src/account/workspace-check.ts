import { nonEmptyText, parseJsonObject } from '../common/records.ts';
import { redact } from '../common/redact.ts';
import type { NetworkFetch } from '../platform/platform.ts';
import { joinUrl, sendBounded } from './server-requests.ts';
import type { SessionManager, SessionState } from './session.ts';

/** Tells whether the account belongs to a workspace of the app server. */
export type WorkspaceCheck =
  | { readonly kind: 'ok'; readonly slug: string; readonly name: string }
  | { readonly kind: 'not-invited' }
  | { readonly kind: 'profile-required' }
  /** The server refused the access token. */
  | { readonly kind: 'unauthorized' }
  /** The response has a format that this version does not understand. */
  | { readonly kind: 'refused'; readonly message: string }
  /** There is no usable response: the server is unreachable, slow or broken. */
  | { readonly kind: 'failed'; readonly message: string };

/** Asks the app server whether the account belongs to a workspace. Never rejects. */
export async function checkWorkspace(options: {
  readonly appOrigin: string;
  readonly accessToken: string;
  readonly request: NetworkFetch;
  readonly timeoutMs?: number;
}): Promise<WorkspaceCheck> {
  const { appOrigin, accessToken, request, timeoutMs } = options;
  const url = joinUrl(appOrigin, '/api/workspace');
  const response = await sendBounded({ request, url, method: 'GET', accessToken, timeoutMs });
  switch (response.kind) {
    case 'timeout':
      return failed(`The workspace check got no answer in ${response.timeoutMs}ms`);
    case 'unreachable':
      return failed(`The workspace check could not reach ${url}`);
    case 'answered':
      return parseResponse(response.status, response.body, url);
  }
}

/** Returns the signed-in user's current workspace, which may have changed since the sign-in. */
export async function fetchWorkspace(options: {
  readonly appOrigin: string;
  readonly session: Pick<SessionManager, 'getState' | 'getAccessToken' | 'rememberWorkspace'>;
  readonly request: NetworkFetch;
}): Promise<string | null> {
  const { appOrigin, session, request } = options;
  const state = session.getState();
  const accessToken = await session.getAccessToken();
  if (!accessToken) return null;
  const check = await checkWorkspace({ appOrigin, accessToken, request });
  keepWorkspaceAnswer(session, state, check);
  return check.kind === 'ok' ? check.slug : null;
}

/** Saves a confirmed workspace, unless the session has ended or changed since it was requested. */
export function keepWorkspaceAnswer(
  session: Pick<SessionManager, 'rememberWorkspace'>,
  requestedIn: SessionState,
  check: WorkspaceCheck,
): void {
  if (check.kind !== 'ok' || requestedIn.status !== 'signed-in') return;
  if (!requestedIn.signal.aborted) session.rememberWorkspace(check.slug, check.name);
}

/**
 * Parses the response. The kind in its body counts, whatever the status. Without one, the status
 * counts.
 */
function parseResponse(status: number, body: string, url: string): WorkspaceCheck {
  const response = parseJsonObject(body);
  switch (response?.kind) {
    case 'ok': {
      const slug = nonEmptyText(response.slug);
      if (!slug) return refused('The workspace answer carried no slug');
      return { kind: 'ok', slug, name: nonEmptyText(response.name) ?? slug };
    }
    case 'notInvited':
      return { kind: 'not-invited' };
    case 'profileRequired':
      return { kind: 'profile-required' };
    case 'unauthorized':
      if (status === 401) return { kind: 'unauthorized' };
      return refused(`The workspace check answered ${status} with an unauthorized body`);
  }
  if (status === 428) return { kind: 'profile-required' };
  if (status === 401) return { kind: 'unauthorized' };
  if (status === 404) {
    return failed(`The workspace check answered ${status}: no such endpoint at ${url}`);
  }
  if (status >= 500) return failed(`The server answered ${status}`);
  return refused(`The workspace check answered ${status} in an unexpected shape`);
}

function failed(message: string): WorkspaceCheck {
  return { kind: 'failed', message: redact(message) };
}

function refused(message: string): WorkspaceCheck {
  return { kind: 'refused', message: redact(message) };
}
