import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { renameWithRetry } from '../../common/atomic-files.ts';

/** Reason why the archive could not be saved. */
export type DiagnosticsProblem =
  'dialog' | 'no-permission' | 'disk-full' | 'read-only' | 'folder-missing' | 'other';

const PROBLEMS: ReadonlyMap<string | undefined, DiagnosticsProblem> = new Map([
  ['EACCES', 'no-permission'],
  ['EPERM', 'no-permission'],
  ['ENOSPC', 'disk-full'],
  ['EDQUOT', 'disk-full'],
  ['EROFS', 'read-only'],
  ['ENOENT', 'folder-missing'],
  ['ENOTDIR', 'folder-missing'],
]);

export function writeProblem(code: string | undefined): DiagnosticsProblem {
  return PROBLEMS.get(code) ?? 'other';
}

/** Returns a file name with the local time, which users recognize. */
export function diagnosticsFileName(productName: string, moment: Date): string {
  const two = (value: number) => String(value).padStart(2, '0');
  const date = [moment.getFullYear(), two(moment.getMonth() + 1), two(moment.getDate())].join('');
  const time = [moment.getHours(), moment.getMinutes(), moment.getSeconds()].map(two).join('');
  return `${productName.replace(/[^\w.-]+/g, '-')}-diagnostics-${date}-${time}.zip`;
}

/** Replaces the file only when the new one is complete. */
export async function writeAtomically(path: string, bytes: Uint8Array): Promise<void> {
  const partial = join(dirname(path), `.${basename(path)}.${randomUUID()}.partial`);
  try {
    await writeFile(partial, bytes, { mode: 0o600, flag: 'wx', flush: true });
    await renameWithRetry(partial, path);
  } catch (error) {
    await rm(partial, { force: true }).catch(() => undefined);
    throw error;
  }
}
