import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isEncryptionUnavailableError, SECRET_STORE_NAME } from '../encrypted-records.ts';
import type { McpClient } from './client.ts';
import type { ConnectorAccess } from './connector-access.ts';
import type { ConnectorState } from './connector-state.ts';
import type {
  ConnectorController,
  ConnectorControllerOptions,
  ConnectorStatus,
  ControllerConnectResult,
} from './controller.ts';
import type { McpSession, ProbeOutcome } from './initialize.ts';
import { isTerminalAuthOutcome, refusedConnectResult } from './outcomes.ts';
import { CONNECT_FAILURES } from './texts.ts';
import type { ToolLists } from './tool-lists.ts';

/** Connects without authorization, through the browser, or with the user's sign-in to this app. */
export type ConnectFlows = Pick<ConnectorController, 'connect' | 'cancelConnect' | 'retryAccess'>;

export interface ConnectFlowsOptions {
  readonly connector: ConnectorControllerOptions;
  readonly state: ConnectorState;
  readonly access: ConnectorAccess;
  readonly mcp: McpClient;
  readonly lists: ToolLists;
  readonly log: Log;
}

interface Attempt {
  readonly generation: number;
  /** Status to restore if the attempt is given up. Undefined once the old connection is gone. */
  previousStatus?: ConnectorStatus | undefined;
  /** Removes what the attempt has stored. Undefined until it has stored something. */
  undo?: () => void;
}

const CANCELLED: ControllerConnectResult = { kind: 'cancelled' };

export function createConnectFlows(options: ConnectFlowsOptions): ConnectFlows {
  const { connector, state, access, mcp, lists, log } = options;
  const { storageKey, secretStore, grants, enabledConnectorsStore, managedAccess } = connector;
  let inFlight:
    | { readonly attempt: Attempt; readonly result: Promise<ControllerConnectResult> }
    | undefined;

  async function connect(): Promise<ControllerConnectResult> {
    if (inFlight && state.isCurrent(inFlight.attempt.generation)) return inFlight.result;
    if (!managedAccess && !secretStore.unlock()) {
      log(`connect: refusing — ${SECRET_STORE_NAME} encryption is unavailable on this machine`);
      return CONNECT_FAILURES.encryptionUnavailable;
    }
    const previousStatus = state.hasConnection ? state.status : undefined;
    const attempt: Attempt = { generation: state.raiseGeneration(), previousStatus };
    state.set({ kind: 'connecting' });
    const flow = managedAccess ? runManagedConnectFlow : runOAuthConnectFlow;
    const result = flow(attempt)
      .catch((error: unknown) => {
        if (state.isCurrent(attempt.generation)) giveUp(attempt);
        throw error;
      })
      .finally(() => {
        if (inFlight?.attempt === attempt) inFlight = undefined;
      });
    inFlight = { attempt, result };
    return result;
  }

  /** Restores an existing connection, so that a cancelled reconnect changes nothing. */
  function giveUp({ previousStatus }: Attempt): void {
    if (previousStatus) state.set(previousStatus);
    else state.withdraw({ kind: 'not_connected' });
  }

  async function runOAuthConnectFlow(attempt: Attempt): Promise<ControllerConnectResult> {
    const probe = await mcp.probeUpstream();
    if (!state.isCurrent(attempt.generation)) return CANCELLED;
    if (probe.kind === 'auth_required') {
      access.discoverAt(probe.resourceMetadataUrl, 'connect');
    } else if (probe.kind !== 'anonymous') {
      giveUp(attempt);
      return probeFailure(probe);
    } else if (!access.needsSignIn) {
      const result = await finishAnonymousConnect(attempt, probe.session);
      // Some servers accept "initialize" without a token, but not "tools/list".
      const needsSignIn = result.kind === 'failed' && result.code === 'needs_reconnect';
      if (!needsSignIn || !state.isCurrent(attempt.generation)) return result;
    }
    if (!access.hasGrant()) attempt.previousStatus = undefined;
    access.setAnonymous(false);
    state.set({ kind: 'connecting', inBrowser: true });
    return authorize(attempt);
  }

  async function authorize(attempt: Attempt): Promise<ControllerConnectResult> {
    const { generation } = attempt;
    const { oauthClient, clientName, confirmSignIn } = connector;
    const locale = connector.locale?.();
    const { discovery } = access.holder;
    const authorized = await oauthClient.connect({
      storageKey,
      discovery,
      clientName,
      locale,
      confirmSignIn,
    });
    // Let a running refresh of the old grant finish, because it fails if the grant changes.
    await grants.refreshEnded(storageKey);
    const discard = (reason: string) => {
      if (authorized.kind === 'connected')
        grants.discard(access.holder, authorized.credentials, reason);
    };
    if (!state.isCurrent(generation)) {
      discard('superseded connect');
      return CANCELLED;
    }
    if (authorized.kind !== 'connected') {
      giveUp(attempt);
      if (authorized.kind === 'failed') access.forgetSignIn();
      if (authorized.kind === 'scope_not_granted') return CONNECT_FAILURES.notGranted;
      return authorized.kind === 'unavailable' ? { ...authorized, kind: 'failed' } : authorized;
    }
    try {
      grants.write(storageKey, authorized.credentials);
    } catch (error) {
      discard('unstored connect');
      if (!isEncryptionUnavailableError(error)) throw error;
      giveUp(attempt);
      log(
        `connect: ${SECRET_STORE_NAME} encryption became unavailable before credentials could be stored`,
      );
      return CONNECT_FAILURES.encryptionUnavailable;
    }
    attempt.previousStatus = undefined;
    attempt.undo = () => {
      discard('cancelled connect');
      grants.clear(storageKey);
    };
    mcp.dropSession();
    log('connect: credentials stored; fetching tools/list');
    return lists.listToolsAfterConnect(generation);
  }

  async function finishAnonymousConnect(
    attempt: Attempt,
    session: McpSession,
  ): Promise<ControllerConnectResult> {
    attempt.previousStatus = undefined;
    try {
      grants.clear(storageKey);
    } catch (error) {
      // The server needs no credentials, so an unreadable file must not prevent the connection.
      log(`connect: stage=clear-credentials code=write_failed (${describeError(error)})`);
    }
    access.setAnonymous(true);
    enabledConnectorsStore.enable(storageKey);
    attempt.undo = () => enabledConnectorsStore.disable(storageKey);
    mcp.adoptSession(session);
    log('connect: the server needs no authorization; connected anonymously');
    return lists.listToolsAfterConnect(attempt.generation);
  }

  async function runManagedConnectFlow({ generation }: Attempt): Promise<ControllerConnectResult> {
    mcp.dropSession();
    const token = await access.refreshedAccessToken();
    if (!state.isCurrent(generation) || token.kind === 'not_connected') return CANCELLED;
    if (token.kind === 'ok') return lists.listToolsAfterConnect(generation);
    if (isTerminalAuthOutcome(token)) return refusedConnectResult(token);
    state.recordUnavailable(generation, token.message);
    return CONNECT_FAILURES.unavailable;
  }

  return Object.freeze<ConnectFlows>({
    connect,
    async cancelConnect() {
      const attempt = state.status.kind === 'connecting' ? inFlight?.attempt : undefined;
      state.raiseGeneration();
      if (attempt) {
        giveUp(attempt);
        attempt.undo?.();
      }
      await connector.oauthClient.cancelConnect(storageKey);
    },
    async retryAccess() {
      const { kind } = state.status;
      const isRefused = kind === 'not_granted' || kind === 'grant_revoked';
      if (!managedAccess || managedAccess.userDisconnected() || !isRefused || inFlight) return;
      const generation = state.raiseGeneration();
      mcp.dropSession();
      try {
        const token = await access.refreshedAccessToken();
        if (token.kind !== 'ok' || !state.isCurrent(generation)) return;
        log('exchange: access granted again; listing tools');
        await lists.listToolsAfterConnect(generation);
      } catch (error) {
        log(`exchange retry: stage=exchange code=unexpected_error (${describeError(error)})`);
      }
    },
  });
}

function probeFailure(
  probe: Exclude<ProbeOutcome, { readonly kind: 'anonymous' | 'auth_required' }>,
): ControllerConnectResult {
  switch (probe.kind) {
    case 'unsupported_protocol':
      return CONNECT_FAILURES.unsupportedProtocol;
    case 'timeout':
      return CONNECT_FAILURES.timeout;
    case 'unavailable':
      return CONNECT_FAILURES.unavailable;
  }
}
