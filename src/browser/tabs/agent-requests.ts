import { isFiniteNumber, isRecord, isText, nonEmptyText } from '../../common/records.ts';
import type {
  ActionArguments,
  AgentSiteRulesRequest,
  LegacyTrustedSite,
} from '../../page-automation/index.ts';
import { badRequest, isSessionId, isWorkspaceKey } from '../../page-automation/index.ts';

/** An action that the agent requests in its tab. */
export interface AgentBrowserRequest {
  readonly sessionId: string;
  /** "cwd:" followed by the workspace's folder, or "session:" followed by the session's ID. */
  readonly workspaceKey: string;
  readonly action: string;
  readonly args: ActionArguments;
}

/** Reported by the harness when its browser plugin or a session starts or ends. */
export type AgentBrowserLifecycleEvent =
  | { readonly event: 'provider-started' | 'provider-stopped' }
  | { readonly event: 'session-ended'; readonly sessionId: string }
  | { readonly event: 'turn-ended'; readonly sessionId: string; readonly turn?: number };

const MAX_HOST_LENGTH = 253;
const MAX_LEGACY_SITES = 2000;

type RequestBody = Readonly<Record<string, unknown>>;

export function parseAgentBrowserRequest(value: unknown): AgentBrowserRequest {
  const body = parseBody(value);
  const sessionId = parseSessionId(body);
  const { workspaceKey, args = {} } = body;
  if (!isWorkspaceKey(workspaceKey) || !isWorkspaceKeyOf(sessionId, workspaceKey)) {
    throw badRequest('workspaceKey must be cwd:<workspace path> or session:<this session id>');
  }
  const action = nonEmptyText(body.action);
  if (action === undefined) throw badRequest('action is required');
  if (!isRecord(args)) throw badRequest('args must be an object');
  return { sessionId, workspaceKey, action, args };
}

export function parseAgentBrowserLifecycle(value: unknown): AgentBrowserLifecycleEvent {
  const body = parseBody(value);
  const { event, turn } = body;
  switch (event) {
    case 'provider-started':
    case 'provider-stopped':
      return { event };
    case 'session-ended':
      return { event, sessionId: parseSessionId(body) };
    case 'turn-ended': {
      const sessionId = parseSessionId(body);
      if (turn === undefined) return { event, sessionId };
      if (!Number.isSafeInteger(turn) || Number(turn) < 0) {
        throw badRequest('turn must be a whole number');
      }
      return { event, sessionId, turn: Number(turn) };
    }
    default:
      throw badRequest('unknown lifecycle event');
  }
}

export function parseAgentSiteRulesRequest(value: unknown): AgentSiteRulesRequest {
  const body = parseBody(value);
  const { op, host, sites } = body;
  if (op === 'trust') {
    if (!isHost(host)) throw badRequest('host is required');
    return { op, host, sessionId: parseSessionId(body) };
  }
  if (op !== 'import-legacy') throw badRequest('unknown website rules operation');
  if (!Array.isArray(sites) || sites.length > MAX_LEGACY_SITES) {
    throw badRequest('sites must be a list');
  }
  return { op, sites: sites.map(parseLegacySite) };
}

function parseLegacySite(value: unknown): LegacyTrustedSite {
  const { host, trustedAt } = isRecord(value) ? value : {};
  if (isHost(host) && isFiniteNumber(trustedAt)) return { host, trustedAt };
  throw badRequest('each site needs a host and trustedAt');
}

function parseBody(value: unknown): RequestBody {
  if (isRecord(value)) return value;
  throw badRequest('the request body must be a JSON object');
}

function parseSessionId({ sessionId }: RequestBody): string {
  if (isSessionId(sessionId)) return sessionId;
  throw badRequest('sessionId is required');
}

function isWorkspaceKeyOf(sessionId: string, key: string): boolean {
  return key === `session:${sessionId}` || /^cwd:./s.test(key);
}

function isHost(value: unknown): value is string {
  return isText(value) && value !== '' && value.length <= MAX_HOST_LENGTH;
}
