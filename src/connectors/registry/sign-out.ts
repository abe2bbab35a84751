import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { defaultDiscovery } from '../oauth/discovery.ts';
import { CONNECTOR_STORAGE_KEY_PREFIX, parseConnectorStorageKey } from '../storage-key.ts';
import type { ConnectorEntry } from './active-connectors.ts';
import type { SharedParts } from './shared-parts.ts';

/**
 * Deletes and revokes all grants on this computer, including those of other users. Continues after
 * a failure, and throws at the end. `entries` is the list before the sign-out.
 */
export async function clearConnectorCredentials(options: {
  readonly entries: readonly ConnectorEntry[];
  readonly shared: SharedParts;
  readonly log: Log;
}): Promise<void> {
  const { entries, shared, log } = options;
  const { grants, enabledConnectors, tokenRevoker } = shared;
  const note = (line: string) => log(`connector catalog: ${line}`);
  const failed: string[] = [];

  function attempt(stage: string, step: () => void): void {
    try {
      step();
    } catch (error) {
      failed.push(stage);
      note(`sign-out — stage=${stage} code=clear_failed (${describeError(error)})`);
    }
  }

  /** Starts to revoke a grant. The revoker stores a copy, so the grant can be deleted at once. */
  function requestRevoke(key: string): void {
    const entry = entries.find(({ connector }) => connector.storageKey === key);
    const connectorId = entry?.connector.id ?? 'sign-out';
    const say = (line: string) => log(`[revoke] sign-out: ${connectorId} ${line}`);
    const credentials = grants.read(key);
    if (!credentials) {
      const reason = 'the stored entry cannot be decrypted on this machine';
      say(`not revoked — stage=read-credentials code=unreadable (${reason})`);
      return;
    }
    const owner = parseConnectorStorageKey(key);
    const url = owner?.url;
    const discovery =
      entry?.controller.oauthDiscovery ??
      (url !== undefined && URL.canParse(url) ? defaultDiscovery(url) : undefined);
    if (!discovery) {
      const reason = 'no service URL in the credential key';
      say(`not revoked — stage=discovery code=unknown_key (${reason})`);
      return;
    }
    const userId = owner?.userId ?? null;
    tokenRevoker
      .revoke({ connectorId, connectorKey: key, userId, credentials, discovery })
      .then(say, (error: unknown) =>
        say(`— stage=request code=unexpected_error (${describeError(error)})`),
      );
  }

  for (const { connector, controller } of entries) {
    await controller.cancelConnect().catch((error: unknown) => {
      const reason = `code=cancel_failed ${connector.id} (${describeError(error)})`;
      note(`sign-out — stage=cancel-connect ${reason}`);
    });
  }
  const isOurs = (key: string) => key.startsWith(CONNECTOR_STORAGE_KEY_PREFIX);
  let keys: readonly string[] = [];
  attempt('list-credentials', () => {
    if (!shared.credentials.isReadable()) throw new Error('the file cannot be read');
    keys = grants.keys().filter(isOurs);
  });
  for (const key of keys) requestRevoke(key);
  attempt('clear-credential', () => grants.clear(...keys));
  attempt('clear-anonymous-markers', () => {
    for (const key of enabledConnectors.ids().filter(isOurs)) enabledConnectors.disable(key);
  });

  if (failed.length > 0) {
    const stages = [...new Set(failed)].join(', ');
    const steps = `${failed.length} step(s) failed: ${stages}`;
    throw new Error(`Could not clear every connector credential on sign-out (${steps})`);
  }
  note('signed out; cleared every connector credential on this machine');
}
