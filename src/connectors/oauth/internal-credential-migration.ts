import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { redact } from '../../common/redact.ts';
import type { CredentialStore } from '../encrypted-records.ts';
import type { ConnectorOAuthClient } from './client.ts';
import type { ConnectorGrants, GrantHolder } from './grants.ts';

/**
 * Revokes the old grants of services that now belong to the workspace. The app reaches those with
 * the user's sign-in, and no longer needs a grant.
 */
export interface InternalCredentialMigration {
  /** Returns the outcomes by storage key. Runs may overlap. */
  run(
    candidates: readonly MigrationCandidate[],
  ): Promise<ReadonlyMap<string, CredentialMigrationOutcome>>;
}

export type MigrationCandidate = Omit<GrantHolder, 'log'>;

export type CredentialMigrationOutcome =
  /** There is no grant to migrate. */
  | 'none'
  | 'deleted'
  /** The next run tries again. */
  | 'kept_for_retry'
  /** An earlier run has not finished. */
  | 'in_flight';

export interface InternalCredentialMigrationOptions {
  readonly grants: Pick<ConnectorGrants, 'keys' | 'read' | 'clear' | 'refreshEnded'>;
  readonly secretStore: Pick<CredentialStore, 'isEncryptionAvailable' | 'isReadable'>;
  readonly revokeToken: ConnectorOAuthClient['revoke'];
  readonly log: Log;
}

export function createInternalCredentialMigration(
  options: InternalCredentialMigrationOptions,
): InternalCredentialMigration {
  const { grants, secretStore, revokeToken } = options;
  const log: Log = (line) => options.log(redact(`managed-access migration: ${line}`));
  const migrating = new Set<string>();

  async function migrate(candidate: MigrationCandidate): Promise<CredentialMigrationOutcome> {
    const { connectorId, storageKey, discovery } = candidate;
    const note = (stage: string, result: string) => {
      log(`stage=${stage} connector=${JSON.stringify(connectorId)} result=${result}`);
    };
    const remove = (reason: string): CredentialMigrationOutcome => {
      try {
        grants.clear(storageKey);
      } catch (error) {
        note('delete', `failed (${describeError(error)}); retried next start`);
        return 'kept_for_retry';
      }
      note('delete', `deleted (${reason})`);
      return 'deleted';
    };

    // A refresh from before the change may still be running.
    await grants.refreshEnded(storageKey);
    if (!secretStore.isEncryptionAvailable()) {
      note('read', 'failed (the secret store is locked); retried next start');
      return 'kept_for_retry';
    }
    const credentials = grants.read(storageKey);
    if (!credentials) {
      return remove('the stored entry cannot be decrypted on this machine; nothing to revoke');
    }
    note('revoke', 'started');
    const result = await revokeToken(credentials, discovery);
    switch (result.kind) {
      case 'unavailable': {
        const effect = 'kept for a retry next start, never used to connect';
        note('revoke', `unavailable code=${result.code}; ${effect}`);
        return 'kept_for_retry';
      }
      case 'refused':
        note('revoke', `refused code=${result.code}`);
        return remove(`revoke refused (${result.code})`);
      case 'unsupported':
        return remove('the authorization server offers no revocation endpoint');
      case 'revoked':
        return remove('revoked');
    }
  }

  async function migrateOnce(
    candidate: MigrationCandidate,
    isStored: boolean,
  ): Promise<CredentialMigrationOutcome> {
    const { storageKey } = candidate;
    if (migrating.has(storageKey)) return 'in_flight';
    if (!isStored) return 'none';
    migrating.add(storageKey);
    try {
      return await migrate(candidate);
    } finally {
      migrating.delete(storageKey);
    }
  }

  return Object.freeze<InternalCredentialMigration>({
    async run(candidates) {
      if (!secretStore.isReadable()) {
        log('stage=list result=failed (the file cannot be read); retried next start');
        return new Map();
      }
      const stored = new Set(grants.keys());
      const outcomes = candidates.map(async (candidate) => {
        const { storageKey } = candidate;
        return [storageKey, await migrateOnce(candidate, stored.has(storageKey))] as const;
      });
      return new Map(await Promise.all(outcomes));
    },
  });
}
