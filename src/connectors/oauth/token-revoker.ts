import { randomUUID } from 'node:crypto';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { redact } from '../../common/redact.ts';
import type { PendingTokenRevoke } from '../credentials.ts';
import type { PendingTokenRevokeStore } from '../encrypted-records.ts';
import type { ConnectorOAuthClient, RevocableGrant, RevokeResult } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';

/**
 * Revokes grants that are no longer needed. If a server is unavailable, the revocation is stored
 * encrypted and retried, also after a restart of the app.
 */
export interface TokenRevoker {
  /**
   * Revokes a grant. The revocation is stored synchronously, so the caller can delete the grant at
   * once. Resolves after the first attempt, and never rejects.
   */
  revoke(request: TokenRevokeRequest): Promise<TokenRevokeOutcome>;
  /** Retries all stored revocations now. Resolves when each was tried once. */
  retryPending(trigger: 'refresh' | 'resume'): Promise<void>;
  /** Returns true if the first attempt for this connector has failed and will be retried. */
  isPending(storageKey: string): boolean;
  /** Stops the retries. `revoke` still works. */
  stop(): void;
}

export interface TokenRevokeRequest {
  readonly connectorId: string;
  /** The connector's storage key. */
  readonly connectorKey: string;
  /**
   * Owner of the grant. Default: the signed-in user. Retries are given up once another user has
   * signed in, unless the owner is null, as for a grant that was never stored.
   */
  readonly userId?: string | null | undefined;
  readonly credentials: RevocableGrant;
  readonly discovery: OAuthDiscovery;
}

/** "dropped" means that the server cannot or will not revoke the grant. "pending" is retried. */
export type TokenRevokeOutcome = 'revoked' | 'dropped' | 'pending';

export interface TokenRevokerOptions {
  readonly store: PendingTokenRevokeStore;
  readonly revokeToken: ConnectorOAuthClient['revoke'];
  readonly getSignedInUserId: () => string | null;
  /** Called after each attempt, since the result of `isPending` may have changed. */
  readonly onChanged: () => void;
  readonly log: Log;
}

/** Delays after the first, the second, and every later failure. */
const RETRY_DELAYS_MS = [30_000, 120_000, 300_000] as const;

const RECORDS = 'pending token revokes';
const USER_CHANGED = 'stage=validate code=user_changed (a different user is signed in)';

type Trigger = 'disconnect' | 'backoff' | 'refresh' | 'resume';

interface Revocation {
  readonly id: string;
  readonly record: PendingTokenRevoke;
  /**
   * False during the first attempt. Pages are only told about a revocation that is being retried.
   */
  isRetry: boolean;
  running: boolean;
  failures: number;
  timer?: NodeJS.Timeout;
}

export function createTokenRevoker(options: TokenRevokerOptions): TokenRevoker {
  const { store, revokeToken, getSignedInUserId, onChanged } = options;
  const log: Log = (line) => options.log(redact(line));
  const revocations = new Map<string, Revocation>();
  let stopped = false;

  /** Loads stored revocations. Deletes unreadable ones, unless the secret store is locked. */
  function load(): void {
    const stored = store.keys().filter((id) => !revocations.has(id));
    const isLocked = stored.length > 0 && !store.isEncryptionAvailable();
    if (isLocked || !store.isReadable()) {
      const reason = isLocked ? 'the secret store is locked' : 'the file cannot be read';
      log(`${RECORDS}: stage=load code=read_failed (${reason})`);
      return;
    }
    for (const id of stored) {
      const record = store.read(id);
      if (record) schedule(add(id, record, true), RETRY_DELAYS_MS[0]);
      else change('load', () => store.clear(id));
    }
  }

  function add(id: string, record: PendingTokenRevoke, isRetry: boolean): Revocation {
    const revocation: Revocation = { id, record, isRetry, running: false, failures: 0 };
    revocations.set(id, revocation);
    return revocation;
  }

  function change(stage: 'load' | 'record' | 'drop', write: () => void): void {
    try {
      write();
    } catch (error) {
      log(`${RECORDS}: stage=${stage} code=write_failed (${describeError(error)})`);
    }
  }

  function schedule(revocation: Revocation, delay: number): void {
    if (stopped) return;
    revocation.timer = setTimeout(() => attempt(revocation, 'backoff'), delay).unref();
  }

  async function attempt(revocation: Revocation, trigger: Trigger): Promise<TokenRevokeOutcome> {
    clearTimeout(revocation.timer);
    revocation.running = true;
    const outcome = belongsToAnotherUser(revocation.record, trigger)
      ? drop(revocation, `dropped — ${USER_CHANGED}`)
      : handleResult(revocation, trigger, await sendRevoke(revocation.record));
    revocation.running = false;
    revocation.isRetry = true;
    onChanged();
    return outcome;
  }

  function belongsToAnotherUser({ userId }: PendingTokenRevoke, trigger: Trigger): boolean {
    const signedIn = getSignedInUserId();
    return trigger !== 'disconnect' && userId !== null && signedIn !== null && userId !== signedIn;
  }

  /** Sends the request. The record contains both the grant and the discovery settings. */
  function sendRevoke(record: PendingTokenRevoke): Promise<RevokeResult> {
    return revokeToken(record, record).catch((error: unknown) => ({
      kind: 'unavailable',
      code: 'unexpected_error',
      message: describeError(error),
    }));
  }

  function handleResult(
    revocation: Revocation,
    trigger: Trigger,
    result: RevokeResult,
  ): TokenRevokeOutcome {
    switch (result.kind) {
      case 'revoked':
        drop(revocation, `revoked (${trigger})`);
        return 'revoked';
      case 'unsupported': {
        const reason = 'the authorization server offers no revocation_endpoint';
        return drop(revocation, `dropped (${trigger}) — ${reason}; local credentials only`);
      }
      case 'refused': {
        const reason = `stage=request code=${result.code}; retrying cannot change this answer`;
        return drop(revocation, `dropped (${trigger}) — ${reason} (${result.message})`);
      }
      case 'unavailable': {
        const delay = RETRY_DELAYS_MS[revocation.failures] ?? RETRY_DELAYS_MS[2];
        revocation.failures += 1;
        schedule(revocation, delay);
        const reason = `stage=request code=${result.code} (${result.message})`;
        const next = `attempt ${revocation.failures} failed, next in ${delay / 1000}s`;
        note(revocation, `pending (${trigger}) — ${reason}; ${next}`);
        return 'pending';
      }
    }
  }

  function drop(revocation: Revocation, reason: string): 'dropped' {
    revocations.delete(revocation.id);
    change('drop', () => store.clear(revocation.id));
    note(revocation, reason);
    return 'dropped';
  }

  function note({ record }: Revocation, line: string): void {
    log(`revoke ${record.connectorId}: ${line}`);
  }

  load();

  return Object.freeze<TokenRevoker>({
    revoke({ connectorId, connectorKey, userId = getSignedInUserId(), credentials, discovery }) {
      const { clientId, refreshToken, revocation } = credentials;
      const { resource, resourceMetadataUrl, preferredAuthorizationServer } = discovery;
      const id = randomUUID();
      const record: PendingTokenRevoke = {
        connectorId,
        connectorKey,
        userId,
        resourceMetadataUrl,
        resource,
        preferredAuthorizationServer,
        clientId,
        refreshToken,
        revocation,
        requestedAt: Date.now(),
      };
      // If this fails, the revocation is retried only until the app quits.
      change('record', () => store.write(id, record));
      return attempt(add(id, record, false), 'disconnect');
    },
    async retryPending(trigger) {
      if (stopped) return;
      load();
      const waiting = [...revocations.values()].filter(({ running }) => !running);
      await Promise.all(waiting.map((revocation) => attempt(revocation, trigger)));
    },
    isPending: (storageKey) =>
      [...revocations.values()].some(
        ({ record, isRetry }) => isRetry && record.connectorKey === storageKey,
      ),
    stop() {
      stopped = true;
      for (const { timer } of revocations.values()) clearTimeout(timer);
    },
  });
}
