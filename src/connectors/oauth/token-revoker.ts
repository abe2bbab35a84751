import { randomUUID } from 'node:crypto';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { redact } from '../../common/redact.ts';
import type { PendingTokenRevoke } from '../credentials.ts';
import type { PendingTokenRevokeStore } from '../encrypted-records.ts';
import type { ConnectorOAuthClient, RevocableGrant, RevokeResult } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';

/**
 * Has authorization servers forget the grants that were given up. What a server could not be told now is
 * kept enciphered and tried again, also after a restart, until it has answered.
 */
export interface TokenRevoker {
  /**
   * The record is written before this first waits, so the caller can forget the grant at once. Settles
   * with the first attempt, and never rejects.
   */
  revoke(request: TokenRevokeRequest): Promise<TokenRevokeOutcome>;
  /** Tries all that are kept, due or not; settles when each has been tried. */
  retryPending(trigger: 'refresh' | 'resume'): Promise<void>;
  /** Whether a revocation of this connector is kept after a first attempt that failed. */
  isPending(storageKey: string): boolean;
  /** No attempt begins by itself after this; `revoke` still works. */
  stop(): void;
}

export interface TokenRevokeRequest {
  readonly connectorId: string;
  /** The connector's storage key. */
  readonly connectorKey: string;
  /**
   * Whose grant it is. The first attempt is made for everybody's; kept after it, the record is dropped
   * once somebody else is signed in. Absent: whoever is signed in now. Null: nobody's, as a grant that was
   * never stored; it is revoked whoever is signed in.
   */
  readonly userId?: string | null | undefined;
  readonly credentials: RevocableGrant;
  readonly discovery: OAuthDiscovery;
}

/** "dropped": the server cannot or will not revoke it; "pending": it is tried again. */
export type TokenRevokeOutcome = 'revoked' | 'dropped' | 'pending';

export interface TokenRevokerOptions {
  readonly store: PendingTokenRevokeStore;
  readonly revokeToken: ConnectorOAuthClient['revoke'];
  readonly getSignedInUserId: () => string | null;
  /** Called after each attempt: `isPending` may answer otherwise. */
  readonly onChanged: () => void;
  readonly log: Log;
}

/** After the first failed attempt, the second, and every later one. */
const RETRY_DELAYS_MS = [30_000, 120_000, 300_000] as const;

const RECORDS = 'pending token revokes';
const SOMEBODY_ELSES = 'stage=validate code=user_changed (a different user is signed in)';

type Trigger = 'disconnect' | 'backoff' | 'refresh' | 'resume';

interface Revocation {
  readonly id: string;
  readonly record: PendingTokenRevoke;
  /** False during its very first attempt, which may settle it. */
  kept: boolean;
  running: boolean;
  failures: number;
  timer?: NodeJS.Timeout;
}

export function createTokenRevoker(options: TokenRevokerOptions): TokenRevoker {
  const { store, revokeToken, getSignedInUserId, onChanged } = options;
  const log: Log = (line) => options.log(redact(line));
  const revocations = new Map<string, Revocation>();
  let stopped = false;

  /** What the last run has left. Nothing is removed as unreadable while the secret store is locked. */
  function load(): void {
    const left = store.keys().filter((id) => !revocations.has(id));
    const isLocked = left.length > 0 && !store.isEncryptionAvailable();
    if (isLocked || !store.isReadable()) {
      const reason = isLocked ? 'the secret store is locked' : 'the file cannot be read';
      log(`${RECORDS}: stage=load code=read_failed (${reason})`);
      return;
    }
    for (const id of left) {
      const record = store.read(id);
      if (record) schedule(add(id, record, true), RETRY_DELAYS_MS[0]);
      else change('load', () => store.clear(id));
    }
  }

  function add(id: string, record: PendingTokenRevoke, kept: boolean): Revocation {
    const revocation: Revocation = { id, record, kept, running: false, failures: 0 };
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
    const outcome = belongsToSomebodyElse(revocation.record, trigger)
      ? drop(revocation, `dropped — ${SOMEBODY_ELSES}`)
      : conclude(revocation, trigger, await ask(revocation.record));
    revocation.running = false;
    revocation.kept = true;
    onChanged();
    return outcome;
  }

  function belongsToSomebodyElse({ userId }: PendingTokenRevoke, trigger: Trigger): boolean {
    const signedIn = getSignedInUserId();
    return trigger !== 'disconnect' && userId !== null && signedIn !== null && userId !== signedIn;
  }

  /** A record names both the grant and the way to its server. */
  function ask(record: PendingTokenRevoke): Promise<RevokeResult> {
    return revokeToken(record, record).catch((error: unknown) => ({
      kind: 'unavailable',
      code: 'unexpected_error',
      message: describeError(error),
    }));
  }

  function conclude(
    revocation: Revocation,
    trigger: Trigger,
    answer: RevokeResult,
  ): TokenRevokeOutcome {
    switch (answer.kind) {
      case 'revoked':
        drop(revocation, `revoked (${trigger})`);
        return 'revoked';
      case 'unsupported': {
        const reason = 'the authorization server offers no revocation_endpoint';
        return drop(revocation, `dropped (${trigger}) — ${reason}; local credentials only`);
      }
      case 'refused': {
        const reason = `stage=request code=${answer.code}; retrying cannot change this answer`;
        return drop(revocation, `dropped (${trigger}) — ${reason} (${answer.message})`);
      }
      case 'unavailable': {
        const delay = RETRY_DELAYS_MS[revocation.failures] ?? RETRY_DELAYS_MS[2];
        revocation.failures += 1;
        schedule(revocation, delay);
        const reason = `stage=request code=${answer.code} (${answer.message})`;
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
      // Without it the record lives until the app quits.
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
        ({ record, kept }) => kept && record.connectorKey === storageKey,
      ),
    stop() {
      stopped = true;
      for (const { timer } of revocations.values()) clearTimeout(timer);
    },
  });
}
