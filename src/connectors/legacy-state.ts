import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { describeError, errorCode } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import type { EnabledConnectorsStore } from './enabled-connectors.ts';
import { CONNECTOR_STORAGE_KEY_PREFIX } from './storage-key.ts';

/** Files of an old version, which used a key pair and a relay for the workspace's services. */
const LEGACY_FILES: readonly (readonly [name: string, description: string])[] = [
  ['connector-logical-agents.json', 'the Logical Agent keypair record'],
  ['connector-pending-revokes.json', 'the pending Logical Agent relay revokes'],
  ['connector-reconnect-required.json', 'the 需重新连接 markers'],
];

/** Deletes the files and marks of the old version. The next start retries what has failed. */
export function migrateLegacyLogicalAgentState(
  userData: string,
  enabledConnectors: Pick<EnabledConnectorsStore, 'ids' | 'disable'>,
  log: Log,
): void {
  for (const [name, description] of LEGACY_FILES) {
    try {
      rmSync(join(userData, name));
      log(`legacy migration: deleted ${description}`);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') continue;
      log(`legacy migration: stage=${name} code=delete_failed (${describeError(error)})`);
    }
  }
  try {
    const old = enabledConnectors
      .ids()
      .filter((id) => !id.startsWith(CONNECTOR_STORAGE_KEY_PREFIX));
    for (const id of old) enabledConnectors.disable(id);
    if (old.length === 0) return;
    const dropped = `dropped ${old.length} enabled flag(s) the Logical Agent flow left`;
    log(`legacy migration: ${dropped}; internal services now connect by exchange`);
  } catch (error) {
    log(`legacy migration: stage=enabled-flags code=migrate_failed (${describeError(error)})`);
  }
}
