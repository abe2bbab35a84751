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
  /** Its path in the home. */
  readonly document: string;
  readonly result: PruneFileResult;
}

/** A file of the harness that may name providers of models. */
export interface ProviderFile {
  readonly document: string;
  readonly kind: ProviderFileKind;
  /** Absent: whatever it has. */
  readonly mode?: number;
  /** Whoever else writes the file holds the lock of this one. */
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
 * Takes every provider of models but the gateway out of the harness's settings. What a changed file
 * held before stands beside it.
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
  // A file that needs nothing is not worth a wait, and one that does may have changed after it.
  const preview = await readPrunable(path, kind);
  return 'outcome' in preview ? preview : withFileLock(join(ravkHome, lockFile), prune);
}

/** What the file holds and what of it should stay, or why it is left alone. */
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
