import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { SkillMarketClient } from './client.ts';
import { ManagedSkillInstallError, type PlivexManagedSkillStore } from './managed-store.ts';
import type { SkillInstallResult } from './records.ts';

export interface SkillInstallServices {
  readonly client: Pick<SkillMarketClient, 'detail' | 'downloadBundle'>;
  readonly store: Pick<PlivexManagedSkillStore, 'install'>;
  readonly log: Log;
}

/** Installs the current version from the market, unless another one is expected. */
export async function installMarketSkill(
  { client, store, log }: SkillInstallServices,
  skillId: string,
  expectedHash?: string,
): Promise<SkillInstallResult> {
  const detail = await client.detail(skillId);
  if (detail.kind !== 'ok') return detail;
  const { contentHash, name: displayName } = detail.value.item;
  if (expectedHash !== undefined && expectedHash !== contentHash) return { kind: 'stale' };
  const download = await client.downloadBundle(skillId, contentHash);
  if (download.kind !== 'ok') return download;
  try {
    await store.install({ skillId, displayName, contentHash, bundle: download.value });
    return { kind: 'ok', value: { effective: 'next-model-step' } };
  } catch (error) {
    const reason = error instanceof ManagedSkillInstallError ? error.reason : 'write-failed';
    log(
      `[skills] market install failed: skillId=${skillId} reason=${reason} ${describeError(error)}`,
    );
    return { kind: 'install-failed', reason };
  }
}
