import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileDurably } from '../../../common/atomic-files.ts';
import { describeError } from '../../../common/errors.ts';
import { readForChange } from '../../../common/files.ts';
import { withFileLock } from '../../writer-locks.ts';
import { type ProviderFileKind, type PrunedText, pruneProviderText } from './provider-text.ts';

export type PruneFileResult =
  | { readonly outcome: 'absent' | 'unparseable' }
  | ({ readonly outcome: 'pruned'; readonly backup: string } & Omit<PrunedText, 'text'>)
  | { readonly outcome: 'failed'; readonly message: string };

export interface PrunedDocument {
  /** Path in the home. */
  readonly document: string;
  readonly result: PruneFileResult;
}

/** A file of the harness that may contain model providers. */
export interface ProviderFile {
  readonly document: string;
  readonly kind: ProviderFileKind;
  /** Default: the file's current mode. */
  readonly mode?: number;
  /** Other programs lock this file before they write the document. */
  readonly lockFile?: string;
}

export function providerFiles(profile: string): readonly ProviderFile[] {
  return [
    { document: 'settings.yaml', kind: 'legacy-settings' },
    {
      document: `profiles/${profile}/cordis.patch.yml`,
      kind: 'profile-patch',
      mode: 0o600,
      lockFile: `profiles/${profile}/package.json`,
    },
  ];
}

/**
 * Removes all model providers but the gateway from the harness's settings. Keeps the previous
 * version next to each changed file.
 */
export async function pruneGatewayOnlyProviders(
  ravkHome: string,
  profile = 'web',
  now = () => new Date(),
): Promise<readonly PrunedDocument[]> {
  const results: PrunedDocument[] = [];
  for (const file of providerFiles(profile)) {
    const result = await pruneProviderFile(ravkHome, file, now).catch((error) => ({
      outcome: 'failed' as const,
      message: describeError(error),
    }));
    results.push({ document: file.document, result });
  }
  return results;
}

async function pruneProviderFile(
  ravkHome: string,
  { document, kind, mode, lockFile }: ProviderFile,
  now: () => Date,
): Promise<PruneFileResult> {
  const path = join(ravkHome, document);

  async function prune(): Promise<PruneFileResult> {
    const file = await readPrunable(path, kind);
    if ('outcome' in file) return file;
    const { text, ...removed } = file.pruned;
    const fileMode = mode ?? (await stat(path)).mode & 0o777;
    const backup = `${path}.pre-gateway-only-${now().toISOString().replaceAll(/[:.]/g, '-')}`;
    await writeFileDurably(backup, file.text);
    await writeFileDurably(path, text, fileMode);
    return { outcome: 'pruned', ...removed, backup };
  }

  if (lockFile === undefined) return prune();
  // Check first without waiting for the lock. If there is something to remove, read again, because
  // the file may have changed.
  const preview = await readPrunable(path, kind);
  return 'outcome' in preview ? preview : withFileLock(join(ravkHome, lockFile), prune);
}

/** Returns the file's text and what should stay of it, or the reason to leave the file alone. */
async function readPrunable(
  path: string,
  kind: ProviderFileKind,
): Promise<{ readonly text: string; readonly pruned: PrunedText } | PruneFileResult> {
  const text = await readForChange(path);
  if (text === undefined) return { outcome: 'absent' };
  const pruned = pruneProviderText(kind, text);
  if (pruned === 'unparseable') return { outcome: 'unparseable' };
  return pruned === 'unchanged' ? { outcome: 'absent' } : { text, pruned };
}
